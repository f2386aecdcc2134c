/** What a style sheet may say of a mail that stands within another one: nothing that moves, hides or adds something. */
const looks =
  /^(?:color|background(?:-color)?|font(?:-(?:family|size|style|weight))?|line-height|text-(?:align|decoration(?:-line)?|transform)|vertical-align|white-space|direction|list-style-type|(?:m(?:ax|in)-)?width|height|padding(?:-\w+)?|border(?:-(?:top|right|bottom|left))?(?:-(?:width|style|color))?|border-(?:collapse|spacing))$/

interface Declaration {
  element: HTMLElement
  name: string
  value: string
  /** What decides between two that speak of the same. */
  weight: number
}

/**
 * A mail as another one can quote it: its looks stand in its own elements, so that no style sheet of others reaches the
 * writer's words, nothing of it is drawn outside its place, and the places that once waited for a name are filled for good.
 */
export function quotableHtml(html: string): string {
  const page = new DOMParser().parseFromString(html, 'text/html')
  for (const { element, name, value } of readStyleSheets(page)) {
    // What an element says itself counts more.
    if (!element.style.getPropertyValue(name)) element.style.setProperty(name, value)
  }
  for (const element of page.querySelectorAll('style')) element.remove()
  for (const element of page.querySelectorAll<HTMLElement>('[style]')) {
    if (element.style.position !== 'relative') element.style.removeProperty('position')
  }
  for (const place of page.querySelectorAll('[class^="zarn_"]')) place.removeAttribute('class')

  const frame = page.createElement('div')
  frame.style.cssText = `${page.documentElement.style.cssText};${page.body.style.cssText};overflow: auto`
  frame.append(...page.body.childNodes)
  return frame.outerHTML
}

/** The declarations of all style sheets, those that count most first. */
function readStyleSheets(page: Document): Declaration[] {
  const rules = [...page.querySelectorAll('style')].flatMap(({ sheet }) => [
    ...(sheet?.cssRules ?? []),
  ])
  // Those for some screens only, or for paper, would hold everywhere.
  const found = rules.flatMap((rule) =>
    'selectorText' in rule ? readRule(page, rule as CSSStyleRule) : [],
  )
  return found.toReversed().toSorted((one, other) => other.weight - one.weight)
}

function readRule(page: Document, { selectorText, style }: CSSStyleRule): Declaration[] {
  const names = [...style].filter((name) => looks.test(name))
  return selectorText.split(/,(?![^()]*\))/).flatMap((selector) =>
    findElements(page, selector).flatMap((element) =>
      names.map((name) => ({
        element,
        name,
        value: style.getPropertyValue(name),
        weight: weightOf(selector) + (style.getPropertyPriority(name) ? 1_000_000 : 0),
      })),
    ),
  )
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
