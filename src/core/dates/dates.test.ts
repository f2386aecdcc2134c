/*
 * Checks how date-times are read and written, and which days the relative ranges cover. Texts
 * without a zone go through parsing and formatting in local time, while those with a zone are
 * compared as absolute moments. The ranges depend on the current day, so their tests fake the
 * date, and the real clock returns after each test.
 */
import { afterEach, describe, expect, it, vi } from 'vitest'
import { formatDateTimeText, parseDateTimeValue } from '.'
import { computeRelativeDateRange } from './relative-ranges'

afterEach(() => vi.useRealTimers())

describe('a date-time text', () => {
  it.each([
    ['2024-03-05', '2024-03-05 00:00:00'],
    ['2024-03-05 07:08', '2024-03-05 07:08:00'],
    ['2024-03-05T07:08:09.999', '2024-03-05 07:08:09'],
    ['20240305 070809', '2024-03-05 07:08:09'],
    ['0099-12-30', '0099-12-30 00:00:00'],
    ['2024-02-30', ''],
    ['2024-03-05 24:00', ''],
    ['5.3.2024', ''],
    ['', ''],
    [42, ''],
    [null, ''],
  ])('%j is "%s"', (value, text) => {
    // Input that is refused, such as 30 February or hour 24, parses to undefined and is therefore
    // written as an empty text.
    expect(formatDateTimeText(parseDateTimeValue(value))).toBe(text)
  })

  it('with a zone is that moment', () => {
    const moment = new Date('2024-03-05T07:08:09.500Z')
    for (const text of [
      '2024-03-05 07:08:09.5Z',
      '2024-03-05T15:08:09.5+08:00',
      '2024-03-05 02:08:09.500-0500',
    ]) {
      // 15:08 at +08:00 and 02:08 at -05:00 are both 07:08 UTC. The digits after the point are a
      // fraction, so .5 means 500 milliseconds, not 5.
      expect(parseDateTimeValue(text)).toEqual(moment)
    }
  })
})

describe('a relative range', () => {
  // Each row holds key, today, start and end, and the end is the first day after the range. A
  // month back from 2024-03-31 is 2024-02-29, as February has no 31st; an unknown key, also one in
  // capitals, gives two empty texts.
  it.each([
    ['latest_day', '2024-03-31', '2024-03-31', '2024-04-01'],
    ['latest_week', '2024-03-31', '2024-03-24', '2024-04-01'],
    ['latest_month', '2024-03-31', '2024-02-29', '2024-04-01'],
    ['latest_quarter', '2024-03-31', '2023-12-31', '2024-04-01'],
    ['latest_year', '2024-02-29', '2023-02-28', '2024-03-01'],
    ['this_month', '2024-12-31', '2024-12-01', '2025-01-01'],
    ['last_month', '2024-01-31', '2023-12-01', '2024-01-01'],
    ['this_quarter', '2024-11-30', '2024-10-01', '2025-01-01'],
    ['last_quarter', '2024-02-29', '2023-10-01', '2024-01-01'],
    ['this_year', '2024-05-05', '2024-01-01', '2025-01-01'],
    ['last_year', '2024-05-05', '2023-01-01', '2024-01-01'],
    ['LATEST_DAY', '2024-05-05', '', ''],
    [null, '2024-05-05', '', ''],
  ])('%s on %s goes from %s to %s', (key, today, from, to) => {
    vi.useFakeTimers({ toFake: ['Date'] })
    // Close to midnight on either side, where a day taken from UTC would be the wrong one in many
    // zones.
    for (const time of ['00:30', '23:30']) {
      vi.setSystemTime(`${today}T${time}`)
      expect(computeRelativeDateRange(key)).toEqual([from, to])
    }
  })

  it('ends tomorrow on a day of 25 hours too', () => {
    vi.stubEnv('TZ', 'America/New_York')
    vi.useFakeTimers({ toFake: ['Date'] })
    // Clocks go back on this day, so 24 hours after 00:30 it is 23:30 on the same date; the end
    // has to be counted in calendar days.
    vi.setSystemTime('2024-11-03T00:30')
    expect(computeRelativeDateRange('latest_day')).toEqual(['2024-11-03', '2024-11-04'])
    vi.unstubAllEnvs()
  })
})
