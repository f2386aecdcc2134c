/*
 * Turns a record of the sample data into the raw bytes of a mail. The lines, the signature and the
 * quoted text are written twice, as plain text and as escaped HTML; nodemailer's composer then
 * packs both with a picture, which the HTML names by its content id, and with a small PDF that is
 * put together by hand.
 */
import MailComposer from 'nodemailer/lib/mail-composer'
import type { SampleMail } from '../data/mails.ts'
import { productPicture } from '../data/product-pictures.ts'
import { escapeHtml } from '../texts.ts'

/** A mail of the sample data as it travels. */
export function writeSampleMail(mail: SampleMail): Promise<Buffer> {
  const { from, to, cc, subject, date, lines, signature, quoted, attachment, picture } = mail
  const text = [...lines, signature.join('\n'), ...(quoted ? [`> ${quoted}`] : [])].join('\n\n')
  const html = [
    ...lines.map((line) => `<p>${escapeHtml(line)}</p>`),
    ...(picture ? ['<p><img src="cid:product" width="240" alt=""></p>'] : []),
    `<p style="color:#666">${signature.map(escapeHtml).join('<br>')}</p>`,
    ...(quoted ? [`<blockquote>${escapeHtml(quoted)}</blockquote>`] : []),
  ].join('\n')
  // Without a picture, a quantity that divides by 3, such as 600, makes a mail of text alone; a
  // picture needs the HTML that shows it.
  const isPlain = !picture && mail.matter.quantity % 3 === 0
  return new MailComposer({
    from,
    to,
    cc,
    subject,
    date,
    text,
    ...(!isPlain && { html }),
    attachments: [
      ...(picture
        ? [
            {
              cid: 'product',
              filename: 'product.svg',
              content: productPicture(mail.matter.product),
            },
          ]
        : []),
      ...(attachment
        ? [
            {
              filename: attachment,
              content: onePagePdf([mail.matter.number, mail.matter.product.code]),
            },
          ]
        : []),
    ],
  })
    .compile()
    .build()
}

/** A page with some lines of plain ASCII. */
function onePagePdf(lines: string[]) {
  const text = lines.map((line) => `(${line}) Tj T*`).join(' ')
  const content = `BT /F1 24 Tf 32 TL 72 740 Td ${text} ET`
  const objects = [
    '<< /Type /Catalog /Pages 2 0 R >>',
    '<< /Type /Pages /Kids [3 0 R] /Count 1 >>',
    '<< /Type /Page /Parent 2 0 R /MediaBox [0 0 595 842] /Contents 4 0 R /Resources << /Font << /F1 5 0 R >> >> >>',
    `<< /Length ${content.length} >>\nstream\n${content}\nendstream`,
    '<< /Type /Font /Subtype /Type1 /BaseFont /Helvetica >>',
  ]
  let file = '%PDF-1.4\n'
  // The table at the end of a PDF holds the byte offset of each object, so the length is taken
  // before the object is added. Characters count as bytes here, which holds for ASCII alone.
  const places = objects.map((object, index) => {
    const place = file.length
    file += `${index + 1} 0 obj\n${object}\nendobj\n`
    return `${`${place}`.padStart(10, '0')} 00000 n \n`
  })
  // Five objects and the free entry 0 make 6.
  const size = objects.length + 1
  return `${file}xref\n0 ${size}\n0000000000 65535 f \n${places.join('')}trailer\n<< /Size ${size} /Root 1 0 R >>\nstartxref\n${file.length}\n%%EOF\n`
}
