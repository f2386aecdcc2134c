/** A day of the Chinese calendar. */
interface LunarDate {
  year: number
  /** From 1 to 12; a leap month has the number of the month before it. */
  month: number
  day: number
  isLeapMonth: boolean
}

/**
 * One number for each lunar year from 1900 to 2049. The last digit is the month that a leap month follows, 0: none. The
 * three digits before it tell from the highest bit on which of the twelve months have 30 days, the others have 29. The
 * first digit tells it of the leap month.
 */
const lunarYearTable = [
  0x04bd8, 0x04ae0, 0x0a570, 0x054d5, 0x0d260, 0x0d950, 0x16554, 0x056a0, 0x09ad0, 0x055d2, 0x04ae0,
  0x0a5b6, 0x0a4d0, 0x0d250, 0x1d255, 0x0b540, 0x0d6a0, 0x0ada2, 0x095b0, 0x14977, 0x04970, 0x0a4b0,
  0x0b4b5, 0x06a50, 0x06d40, 0x1ab54, 0x02b60, 0x09570, 0x052f2, 0x04970, 0x06566, 0x0d4a0, 0x0ea50,
  0x16a95, 0x05ad0, 0x02b60, 0x186e3, 0x092e0, 0x1c8d7, 0x0c950, 0x0d4a0, 0x1d8a6, 0x0b550, 0x056a0,
  0x1a5b4, 0x025d0, 0x092d0, 0x0d2b2, 0x0a950, 0x0b557, 0x06ca0, 0x0b550, 0x15355, 0x04da0, 0x0a5b0,
  0x14573, 0x052b0, 0x0a9a8, 0x0e950, 0x06aa0, 0x0aea6, 0x0ab50, 0x04b60, 0x0aae4, 0x0a570, 0x05260,
  0x0f263, 0x0d950, 0x05b57, 0x056a0, 0x096d0, 0x04dd5, 0x04ad0, 0x0a4d0, 0x0d4d4, 0x0d250, 0x0d558,
  0x0b540, 0x0b6a0, 0x195a6, 0x095b0, 0x049b0, 0x0a974, 0x0a4b0, 0x0b27a, 0x06a50, 0x06d40, 0x0af46,
  0x0ab60, 0x09570, 0x04af5, 0x04970, 0x064b0, 0x074a3, 0x0ea50, 0x06b58, 0x05ac0, 0x0ab60, 0x096d5,
  0x092e0, 0x0c960, 0x0d954, 0x0d4a0, 0x0da50, 0x07552, 0x056a0, 0x0abb7, 0x025d0, 0x092d0, 0x0cab5,
  0x0a950, 0x0b4a0, 0x0baa4, 0x0ad50, 0x055d9, 0x04ba0, 0x0a5b0, 0x15176, 0x052b0, 0x0a930, 0x07954,
  0x06aa0, 0x0ad50, 0x05b52, 0x04b60, 0x0a6e6, 0x0a4e0, 0x0d260, 0x0ea65, 0x0d530, 0x05aa0, 0x076a3,
  0x096d0, 0x04afb, 0x04ad0, 0x0a4d0, 0x1d0b6, 0x0d250, 0x0d520, 0x0dd45, 0x0b5a0, 0x056d0, 0x055b2,
  0x049b0, 0x0a577, 0x0a4b0, 0x0aa50, 0x1b255, 0x06d20, 0x0ada0,
]

/** The day of the Chinese calendar; undefined outside the lunar years 1900 to 2049. */
export function convertSolarToLunar(date: Date): LunarDate | undefined {
  const today = dayNumber(date)
  months ??= listMonths()
  const found = months.findLast(({ start }) => start <= today)
  if (!found) return undefined
  const { start, days, ...month } = found
  const day = today - start + 1
  return day > days ? undefined : { ...month, day }
}

/** 初一 to 三十. */
export function lunarDayName(day: number): string {
  if (day > 30) return ''
  const tens = day % 10 ? '初十廿' : ' 初二三'
  return `${tens[Math.trunc(day / 10)]}${'一二三四五六七八九十'[(day - 1) % 10]}`
}

type LunarMonth = Omit<LunarDate, 'day'> & { start: number; days: number }

let months: LunarMonth[] | undefined

function listMonths() {
  const list: LunarMonth[] = []
  let start = dayNumber(new Date(1900, 0, 31))
  for (const [index, entry] of lunarYearTable.entries()) {
    const year = 1900 + index
    const add = (month: Pick<LunarMonth, 'month' | 'isLeapMonth'>, longMonthBit: number) => {
      const days = entry & longMonthBit ? 30 : 29
      list.push({ year, ...month, start, days })
      start += days
    }
    for (let month = 1; month <= 12; month++) {
      add({ month, isLeapMonth: false }, 0x10000 >> month)
      if (month === (entry & 0xf)) add({ month, isLeapMonth: true }, 0x10000)
    }
  }
  return list
}

/** Counts calendar days, which are not all 24 hours long. */
function dayNumber(date: Date) {
  return Date.UTC(date.getFullYear(), date.getMonth(), date.getDate()) / 86_400_000
}
