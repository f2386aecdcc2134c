import type { Row } from './forms/form.ts'

const text = (guid: string, name: string, content: string) => ({
  guid,
  kind: '1',
  name,
  type: 'text/plain; charset=utf-8',
  content: Buffer.from(content),
})

/** The files of every contract and quotation. */
export const billFiles = [
  text(
    'contract-terms',
    '合同条款.txt',
    '1. 交货期以合同日期起算。\n2. 溢短装不超过百分之五。\n3. 争议提交仲裁解决。\n',
  ),
  text(
    'packing-instructions',
    'Packing instructions.txt',
    'Export cartons, one colour each.\nShipping marks on two sides.\n',
  ),
]

/** The files of a bill as the wire has them. */
export const attachmentsOf =
  (catalog_id: number) =>
  ({ opcode, createtime }: Row): Row[] =>
    billFiles.map(({ guid, name, content }, index) => ({
      id: index + 1,
      catalog_id,
      guid,
      type: 1,
      name,
      suffix: name.slice(name.lastIndexOf('.')),
      remark: '',
      size: content.length,
      created_by: opcode,
      edited_by: opcode,
      file_date: createtime,
      edited_at: createtime,
      default: false,
      catalog: index ? '' : '合同',
    }))

/** Where the files of a bill lie. */
export const directoriesOf =
  (catalogid: number) =>
  ({ id }: Row): Row[] => [
    { filedirid: 1, dirname: '合同', moduleid: catalogid, billid: id, recguid: '', catalogid },
  ]
