const text = (guid: string, name: string, content: string) => ({
  guid,
  kind: '1',
  name,
  type: 'text/plain; charset=utf-8',
  content: Buffer.from(content),
})

/** The files of every sales contract. */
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
