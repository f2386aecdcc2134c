/*
 * Checks that decodeMailText() gives back the text from its bytes when the mail names the right
 * charset in an uncommon way, names a wrong or unknown one, or names none.
 */
import { expect, it } from 'vitest'
import { encodeText } from '../../../sample-server/mail/odd-mails.ts'
import { decodeMailText } from './charsets'

const simple = '<p>各位客户：因原材料价格上涨，自下月起所有汤锅价格上调百分之五。</p>'
const traditional = '<p>您好，請報價園藝手套五千雙，謝謝您的協助。我們希望下個月收到樣品。</p>'
const japanese = '<p>お世話になっております。先日の見積書の件、ありがとうございました。</p>'
/** The letters of EUC without their highest bit, between signs that switch to them and back. */
const switched = Buffer.concat([
  Buffer.from('\u001B$B'),
  encodeText('ありがとう', 'euc-jp').map((byte) => byte & 0x7f),
  Buffer.from('\u001B(B'),
])
/**
 * In Latin-1 both high bytes, of ü and ß, are followed by an ASCII letter: the share is 2/2, so
 * windows-1252 is guessed.
 */
const german = '<p>Bitte prüfen Sie die Maße.</p>'

// In the last row one broken letter among many counts as damage, so the text stays UTF-8.
it.each([
  [encodeText(simple, 'gbk'), null, simple],
  [encodeText(simple, 'gbk'), 'us-ascii', simple],
  [encodeText(simple, 'gbk'), 'CP936', simple],
  [encodeText(traditional, 'big5'), 'utf-8', traditional],
  [encodeText(traditional, 'big5'), 'x-nobody', traditional],
  [encodeText(japanese, 'shift_jis'), 'cp932', japanese],
  [encodeText(japanese, 'shift_jis'), null, japanese],
  [encodeText(japanese, 'euc-jp'), 'eucjp', japanese],
  [encodeText(japanese, 'euc-jp'), '', japanese],
  [switched, 'iso-2022-jp-ms', 'ありがとう'],
  [switched, 'us-ascii', 'ありがとう'],
  [Buffer.from(german, 'latin1'), '', german],
  [Buffer.from(simple), 'x-nobody', simple],
  [Buffer.concat([Buffer.from(simple), Buffer.of(0xe4)]), 'utf-8', `${simple}\uFFFD`],
])('reads a text whatever is said of it: %#', (bytes, charset, text) => {
  expect(decodeMailText(new Uint8Array(bytes).buffer, charset)).toBe(text)
})
