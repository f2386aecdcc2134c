import { isFileOfMail, isOnServer } from '../record/server-files'

/** What a style sheet may say of a mail that stands within another one: how it looks, and what nobody sees of it. */
const looks =
  /^(?:color|background-color|font-(?:family|size|style|weight)|line-height|text-(?:align|decoration-line|indent|transform)|vertical-align|white-space|direction|list-style-type|display|box-sizing|(?:m(?:ax|in)-)?width|height|(?:margin|padding)-\w+|border-(?:(?:top|right|bottom|left)-(?:width|style|color|\w+-radius)|collapse|spacing))$/

interface Rule {
  selector: string
  /** As the style of an element. */
  style: string
}

/**
 * A mail as another one can quote it: its looks stand in its own elements, so that no style sheet of others reaches the
 * writer's words, nothing of it is drawn outside its place, the places that once waited for a name are filled for good, and of
 * the pictures on the company's server only its own are left.
 */
export function quotableHtml(html: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html')
  dissolveStyleSheets(page)
  for (const element of page.body.querySelectorAll<HTMLElement>('[style]')) {
    const { style } = element
    // Who has not seen it must not send it on.
    if (style.display === 'none') element.remove()
    else if (style.position !== 'relative') style.removeProperty('position')
  }
  for (const place of page.querySelectorAll('[class*="zarn_"]')) place.removeAttribute('class')
  for (const picture of page.querySelectorAll('img[src]')) {
    const address = picture.getAttribute('src') ?? ''
    // What is on the company's server leaves with the answer, and a mail may name any file there as its picture.
    if (isOnServer(address) && !isFileOfMail(address)) picture.removeAttribute('src')
  }

  const content = page.createElement('div')
  content.style.cssText = `${page.documentElement.style.cssText};${page.body.style.cssText}`
  content.style.removeProperty('display')
  content.append(...page.body.childNodes)
  // Whatever its margins draw upwards stays below the writer's words.
  return `<div style="overflow: auto">${content.outerHTML}</div>`
}

/** Writes what they say into the elements themselves. */
export function dissolveStyleSheets(page: Document) {
  const styles = new Map<HTMLElement, string>()
  for (const { selector, style } of readStyleSheets(page)) {
    for (const element of findElements(page, selector)) {
      styles.set(element, (styles.get(element) ?? '') + style)
    }
  }
  // What an element says itself comes last, and so counts more.
  for (const [element, style] of styles) {
    element.style.cssText = style + (element.getAttribute('style') ?? '')
  }
  for (const element of page.querySelectorAll('style')) element.remove()
}

/** The rules of all style sheets, those that count most last. */
function readStyleSheets(page: Document): Rule[] {
  // Those for some screens only, or for paper, would hold everywhere.
  const sheets = [...page.querySelectorAll('style')].filter(({ media }) =>
    /^(?:all|screen)?$/i.test(media),
  )
  return sheets
    .flatMap(({ sheet }) => [...(sheet?.cssRules ?? [])])
    .flatMap((rule) => ('selectorText' in rule ? readRule(rule as CSSStyleRule) : []))
    .toSorted((one, other) => weightOf(one.selector) - weightOf(other.selector))
}

function readRule({ selectorText, style }: CSSStyleRule): Rule[] {
  const declarations = [...style]
    .filter((name) => looks.test(name) && style.getPropertyValue(name))
    .map((name) => {
      const priority = style.getPropertyPriority(name) && '!important'
      return `${name}: ${style.getPropertyValue(name)} ${priority};`
    })
  if (!declarations.length) return []
  const selectors = selectorText.split(/,(?![^()]*\))/)
  return selectors.map((selector) => ({ selector, style: declarations.join('') }))
}

/** None for what can't be asked for, such as a line's first letter. */
function findElements(page: Document, selector: string): HTMLElement[] {
  try {
    return [...page.querySelectorAll<HTMLElement>(selector)]
  } catch {
    return []
  }
}

/** An id counts more than any classes, and a class more than any names of elements. */
function weightOf(selector: string) {
  const count = (part: RegExp) => selector.match(part)?.length ?? 0
  return count(/#/g) * 10_000 + count(/[.[]|:(?!:)/g) * 100 + count(/(?:^|[\s>+~(])[a-z]/gi)
}
