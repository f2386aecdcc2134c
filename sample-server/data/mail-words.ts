/*
 * Turns a small English-Chinese word list into the `Text` pairs that the rest of the sample data
 * uses.
 */
import type { Text } from '../texts.ts'

/**
 * Keyed by the English because that is unique; the Chinese may repeat, as 样品 does for both sample
 * and samples. Keys are in lower case.
 */
const words: Record<string, string> = {
  'thank you': '谢谢',
  'the balance of': '余款',
  'best regards': '此致敬礼',
  'bill of lading': '提单',
  'certificate of origin': '原产地证',
  'packing list': '装箱单',
  'colour box': '彩盒',
  please: '请',
  we: '我们',
  you: '您',
  your: '您的',
  our: '我们的',
  and: '和',
  for: '用于',
  send: '发送',
  today: '今天',
  'next week': '下周',
  inquiry: '询价',
  order: '订单',
  offer: '报价',
  sample: '样品',
  samples: '样品',
  carton: '箱',
  cartons: '箱',
  factory: '工厂',
  warehouse: '仓库',
  shipment: '出运',
  payment: '付款',
  complaint: '投诉',
  damaged: '损坏',
  documents: '单据',
  attached: '见附件',
}

/** What people write about, besides what the system calls by name. */
export const mailWords: Text[] = Object.entries(words).map(([en, zh]) => ({ zh, en }))
