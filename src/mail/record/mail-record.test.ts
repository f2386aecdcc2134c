/*
 * Parses a mail, writes it and parses it again; `read` must be written as "1", the only form that
 * parses as true.
 */
import { expect, it } from 'vitest'
import { mailRecordToMap, parseMailRecord } from './mail-record'

it('a mail reads as it did after it was written', () => {
  const sent = { read: '1', has_content: 1, track_read: '1', sent_at: '2026-01-02 03:04:05' }
  const mail = parseMailRecord(sent)
  expect(mail).toMatchObject({ read: true, has_content: true, track_read: true })
  expect(parseMailRecord(mailRecordToMap(mail))).toEqual(mail)
})
