/*
 * Writes the subjects and paragraphs of sample mails. There is one list each for customers,
 * factories and colleagues, and every entry is a function that turns a `Matter` into a `MailText`.
 * The functions share no state of their own; what varies comes from the matter, including the
 * `random` that some of them draw from. A text can therefore be added to a list without touching
 * anything else, as long as it gets by with the fields of `Matter`.
 */
import type { Product } from './products.ts'
import type { Random } from './random.ts'

/** What a mail is about. */
export interface Matter {
  /**
   * Customers' texts use the English name and the FOB price, factories' texts the Chinese name and
   * the cost price. Prices are printed with `toFixed(2)`, so 6.5 appears as 6.50.
   */
  product: Product
  /**
   * Printed as it is, without separators, so it should be a whole number. One customer asks for
   * three times as much: 500 becomes 1500, in the subject and in the text alike.
   */
  quantity: number
  /** Of the contract, the order or the invoice. */
  number: string
  /**
   * Must be a whole number, not negative. It is printed as a delay or a distance in days, and the
   * text on the weekly meeting also picks a weekday with `days % 5`: 7 gives 2, the third
   * character, Wednesday. A negative or broken number would find no character and print
   * "undefined".
   */
  days: number
  /**
   * Drawn from while the text is being written, so writing the same matter twice may give other
   * figures; keep the result if a mail is to stay as it is. Some amounts are joined from two
   * draws: 12 and 345 make USD 12,345.00. The second draw starts at 100 there, and at 1000 in the
   * factories' invoice, so that no digits are missing in the middle.
   */
  random: Random
}

/**
 * The two optional fields have to agree with the wording. A text that says the bank copy is
 * attached also names an attachment, and the complaint that speaks of photos sets `picture`.
 * Whoever changes one should change the other.
 */
export interface MailText {
  /**
   * Not every subject names a product or a number: those on a visit and on the weekly meeting have
   * neither, so a mail cannot be traced to its matter by the subject alone.
   */
  subject: string
  /**
   * One entry for each paragraph, two or three in the texts here. The texts add no greeting,
   * signature or markup.
   */
  lines: string[]
  /** The name of a document that comes along. */
  attachment?: string
  /** The product's picture stands in the text. */
  picture?: boolean
}

/**
 * A function and not a finished text, so that one entry serves any product, quantity and number.
 * Each takes from the matter just the fields that it needs.
 */
type Write = (matter: Matter) => MailText

/** From customers. */
export const customerTexts: Write[] = [
  ({ product, quantity }) => ({
    subject: `Inquiry: ${product.name.en}`,
    lines: [
      `We are looking for a new source for our spring range and came across your ${product.name.en} (${product.code}).`,
      `Could you quote ${quantity} ${product.unit} FOB Ningbo, with carton size, gross weight and lead time? We would also like to know whether you have a test report for food contact.`,
      'Our buying meeting is next Thursday, so an answer before then would help a lot.',
    ],
    picture: true,
  }),
  ({ product, quantity, number }) => ({
    subject: `PO ${number} - ${product.name.en}`,
    lines: [
      `Please find attached our purchase order ${number} for ${quantity} ${product.unit} of item ${product.code}.`,
      `The price is as agreed, USD ${product.fobPrice.toFixed(2)} per ${product.unit.toLowerCase()}. Please send the proforma invoice with your bank details, we will arrange the deposit the same day.`,
    ],
    attachment: `PO-${number}.pdf`,
  }),
  ({ product, random }) => ({
    subject: `Samples of ${product.code}`,
    lines: [
      `The samples arrived this morning, thank you. The finish is much better than last time, but the handle still feels ${random.pick(['too light', 'a little short', 'rough at the edge'])}.`,
      'Can you make two more with the change and send them by courier at our cost? Our account number is the same as before.',
    ],
    picture: true,
  }),
  ({ number, days }) => ({
    subject: `Where is order ${number}?`,
    lines: [
      `According to the contract, ${number} should have left the factory ${days} days ago. We have not received any shipping advice so far.`,
      'Our warehouse has booked the unloading already. Please check with the factory today and tell us the new ETD.',
    ],
  }),
  ({ product, quantity, random }) => ({
    subject: `Price for ${quantity * 3} ${product.unit}?`,
    lines: [
      `Your offer for ${product.code} is about ${random.between(3, 9)} % above what we paid last year. If we go for ${quantity * 3} ${product.unit} in one shipment, what is the best you can do?`,
      'We can also live with a brown box instead of the colour box if that makes a difference.',
    ],
  }),
  ({ number, random }) => ({
    subject: `Payment for ${number}`,
    lines: [
      `We have transferred the balance of USD ${random.between(8, 64)},${random.between(100, 999)}.00 for ${number} today, the bank copy is attached.`,
      'Please release the bill of lading by telex as soon as the money is in, the vessel is due next week.',
    ],
    attachment: `Bank copy ${number}.pdf`,
  }),
  ({ product, number, random }) => ({
    subject: `Complaint: ${number}, ${product.code}`,
    lines: [
      `We have opened ${random.between(4, 12)} cartons of ${number} so far, and in each of them at least one ${product.name.en} is damaged. Photos are attached.`,
      'Please let us have your proposal by the end of the week. We need replacements for the pieces that are already sold.',
    ],
    picture: true,
    attachment: 'Inspection report.pdf',
  }),
  ({ product }) => ({
    subject: `Artwork for ${product.name.en}`,
    lines: [
      'The colour box is approved with two changes: the barcode moves to the bottom, and the recycling mark has to be at least 8 mm high.',
      'Please send the final file once more before you print.',
    ],
  }),
  ({ days, random }) => ({
    subject: `Visit in ${random.pick(['March', 'April', 'October'])}`,
    lines: [
      `My colleague and I will be in China for the fair and could come to Ningbo ${days} days later. We would like to see the showroom and, if possible, one of the factories.`,
      'Which day suits you? We will take the train from Shanghai.',
    ],
  }),
  ({ number }) => ({
    subject: `Documents for ${number}`,
    lines: [
      'Customs ask for the certificate of origin and for a packing list with the net weight of each item.',
      'Could you send scans today? The originals can follow by courier.',
    ],
  }),
]

/** From factories. */
export const supplierTexts: Write[] = [
  ({ product, quantity }) => ({
    subject: `${product.name.zh}报价`,
    lines: [
      `您好！您询的${product.name.zh}（${product.code}），${quantity}件起订，含税单价 ${product.costPrice.toFixed(2)} 元，彩盒包装，${product.piecesPerCarton}件一箱。`,
      '近期不锈钢价格上涨，以上报价七天内有效，请尽快确认。',
    ],
    attachment: `${product.name.zh}报价单.pdf`,
  }),
  ({ number, days }) => ({
    subject: `关于${number}交期的说明`,
    lines: [
      `很抱歉，因纸箱厂停电，${number}预计推迟 ${days} 天完成，大货已完成八成。`,
      '我们会安排加班，争取赶上船期。验货时间确定后请提前两天通知。',
    ],
  }),
  ({ product, random }) => ({
    subject: `新品推荐：${product.name.zh}`,
    lines: [
      `我厂新开发的${product.name.zh}已可供样，共 ${random.between(2, 5)} 个颜色，欧洲客户反馈很好。`,
      '如有兴趣，可免费寄样，运费到付。',
    ],
    picture: true,
  }),
  ({ number, random }) => ({
    subject: `${number}增值税发票`,
    lines: [
      `${number}的发票已开具，金额 ${random.between(3, 40)}${random.between(1000, 9999)}.00 元，扫描件见附件，原件今天寄出。`,
      '请收到后安排付款，谢谢！',
    ],
    attachment: `发票${number}.pdf`,
  }),
]

/**
 * From colleagues, in Chinese, on bookings, inspections, meetings and stock. In the inspection
 * text the two draws are independent, but their ranges keep it plausible: 80 to 200 pieces checked
 * and 1 to 6 with faults, so the faults can never outnumber the pieces.
 */
export const colleagueTexts: Write[] = [
  ({ number }) => ({
    subject: `订舱确认 ${number}`,
    lines: [
      `${number}已订舱，截港时间为本周五中午十二点，请安排工厂周四装箱。`,
      '提单补料请于周三下班前发出，逾期将产生改单费。',
    ],
    attachment: `订舱单${number}.pdf`,
  }),
  ({ product, random }) => ({
    subject: `${product.code}验货结果`,
    lines: [
      `今天抽检${product.name.zh}共 ${random.between(80, 200)} 件，外观不良 ${random.between(1, 6)} 件，均为轻微划痕，在允收范围内。`,
      '照片见下，请业务确认后通知工厂出货。',
    ],
    picture: true,
  }),
  ({ days }) => ({
    subject: '本周业务例会',
    lines: [
      `例会改到周${'一二三四五'[days % 5]}上午九点，三楼会议室。请各位准备好未出货合同的进度和需要协调的问题。`,
      '不能参加的同事请提前说明。',
    ],
  }),
  ({ product, quantity }) => ({
    subject: `${product.code}库存`,
    lines: [
      `${product.name.zh}目前库存 ${quantity} 件，另有一批在途，预计下周入库。`,
      '如需预留请在系统里提交申请。',
    ],
  }),
]
