const length = /^\s*([\d.]+)\s*(px|pt|pc|in|cm|mm|r?em)?\s*$/i

/**
 * Pictures have the size that their mail gives them. Where that is wider than the screen, they get lower, too: rules of the
 * page see to it, for the mail itself may leave or be copied from.
 */
export function keepProportions(page: Document) {
  const rules = new Set([...page.images].map(describe))
  const sheet = page.createElement('style')
  sheet.textContent = [...rules].join('\n')
  page.head.append(sheet)
}

function describe(picture: HTMLImageElement) {
  const [width, height] = (['width', 'height'] as const).map((name) =>
    length.exec(picture.style[name] || picture.getAttribute(name) || ''),
  )
  if (!height) return ''
  const [, high, unit = 'px'] = height
  const [, wide, otherUnit = 'px'] = width ?? []
  if (wide && unit !== otherUnit) return ''
  // Without a width of its own, or with one that follows the page, it only gets no higher than that.
  const limit = wide ? `aspect-ratio: ${wide} / ${high}` : `max-height: ${high}${unit}`
  const own = ['width', 'height', 'style'].flatMap((name) => {
    const value = picture.getAttribute(name)
    return value === null ? [] : `[${name}="${CSS.escape(value)}"]`
  })
  return `img${own.join('')} { height: auto !important; ${limit}; }`
}
