// Stands for a service that reads photographed business cards; the company pays for a number of them.
import { call, jsonReply, Refusal, type Area } from '../calls.ts'
import type { Text } from '../texts.ts'
import { readUpload } from './files.ts'

/** Whatever is photographed, it is this card. */
const card: [Text, string][] = [
  [{ zh: '姓名', en: 'Name' }, 'Maren Solberg'],
  [{ zh: '公司', en: 'Company' }, 'Fjordhus Interior AS'],
  [{ zh: '职位', en: 'Position' }, 'Head of Purchasing'],
  [{ zh: '手机', en: 'Mobile phone' }, '+47 400 00 123'],
  [{ zh: '邮箱', en: 'Email' }, 'maren@fjordhus.example'],
  [{ zh: '地址', en: 'Address' }, 'Havnegata 7, 5003 Bergen'],
  [{ zh: '邮编', en: 'Postcode' }, '5003'],
]

export default (): Area => {
  // One count for all callers. It lives as long as this area does, and building the area again
  // starts at 20.
  let limit = 20
  return {
    'common/check-ocr': call({}, () => ({ limit })),

    'common/ocr': {
      method: 'POST',
      async answer(exchange) {
        exchange.caller()
        await readUpload(exchange)
        // An upload that fails has thrown before this and costs no scan. Nothing is awaited
        // between this check and the subtraction, so with one scan left, two requests at the same
        // time can't both get it.
        if (limit < 1) throw new Refusal(403, { zh: '识别次数已用完', en: 'No scans are left' })
        limit -= 1
        // The captions follow the language of the request; the values are the same in each.
        const BusinessCardInfos = card.map(([name, Value]) => ({
          Name: name[exchange.language],
          Value,
          ItemCoord: { X: 0, Y: 0, Width: 0, Height: 0 },
        }))
        const Response = { BusinessCardInfos, RetImageBase64: '', Angle: 0, RequestId: 'sample' }
        return jsonReply({ err_code: 0, err_msg: '', result: { Response } })
      },
    },
  }
}
