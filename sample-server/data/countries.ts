/*
 * Turns a list of two-letter codes into countries named in Chinese and English. The names come
 * from the runtime's `Intl.DisplayNames`, so they can differ a little between runtimes.
 */
import type { Text } from '../texts.ts'

export interface Country {
  /** ISO 3166. */
  code: string
  name: Text
}

/**
 * Any white space divides the codes, so lines may be broken anywhere.
 */
const codes = `
  AD AE AF AG AI AL AM AO AR AT AU AW AZ BA BB BD BE BF BG BH BI BJ BM BN BO BR BS BT BW BY BZ CA CD
  CF CG CH CI CK CL CM CN CO CR CU CV CW CY CZ DE DJ DK DM DO DZ EC EE EG ER ES ET FI FJ FK FM FO FR GA GB
  GD GE GF GG GH GI GL GM GN GP GQ GR GT GU GW GY HK HN HR HT HU ID IE IL IM IN IQ IR IS IT JE JM JO JP KE KG
  KH KI KM KN KP KR KW KY KZ LA LB LC LI LK LR LS LT LU LV LY MA MC MD ME MG MH MK ML MM MN MO MQ MR
  MT MU MV MW MX MY MZ NA NC NE NG NI NL NO NP NR NZ OM PA PE PF PG PH PK PL PR PS PT PW PY QA RE RO
  RS RU RW SA SB SC SD SE SG SI SK SL SM SN SO SR SS ST SV SX SY SZ TC TD TG TH TJ TL TM TN TO TR TT TV TW
  TZ UA UG US UY UZ VA VC VE VG VI VN VU WS XK YE YT ZA ZM ZW`

/** By which records name a country: its code, but for China, which the system knows by its name. */
export const countryKey = (code: string) => (code === 'CN' ? 'CHINA' : code)

const chineseNames = new Intl.DisplayNames('zh', { type: 'region' })
const englishNames = new Intl.DisplayNames('en', { type: 'region' })

/**
 * Without `trim` the leading line break would yield an empty code, on which `of` throws. The code
 * itself stands in if there is no name.
 */
export const countries: Country[] = codes
  .trim()
  .split(/\s+/)
  .map((code) => ({
    code,
    name: { zh: chineseNames.of(code) ?? code, en: englishNames.of(code) ?? code },
  }))
