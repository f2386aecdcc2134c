const rule = /([^{}]+)\{/g

/** Puts a mail into a frame of its own, to which its style sheets apply: whatever stands around it keeps its looks. */
export function confineStyles(html: string): string {
  if (!/<style[\s>]/i.test(html)) return html
  const frame = `mail-${crypto.randomUUID().slice(0, 8)}`
  const confined = html.replace(
    /(<style[^>]*>)([^]*?)(?=<\/style>)/gi,
    (_, tag: string, css: string) => tag + confineRules(css, `.${frame}`),
  )
  return `<div class="${frame}">${confined}</div>`
}

function confineRules(css: string, frame: string) {
  return css
    .replace(/\/\*[^]*?\*\/|<!--|-->|@(?:import|charset)[^;]*;/g, '')
    .replace(rule, (start, selectors: string) => {
      // "@media" holds rules that are met later; the steps of an animation are none.
      if (/^\s*(?:@|from\b|to\b|[\d.]+%)/i.test(selectors)) return start
      const own = selectors.split(/,(?![^()]*\))/).map((selector) => {
        const page = /^(?:(?:html|body|:root)(?![\w-])\s*>?\s*)+/i
        return `${frame} ${selector.trim().replace(page, '')}`.trim()
      })
      return `${own.join(', ')} {`
    })
}
