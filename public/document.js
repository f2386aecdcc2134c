// Inside the app a page takes the app's language and theme; opened alone it follows the browser.
let app
try {
  if (window.parent !== window) app = window.parent.document.documentElement
} catch {
  // Served by the company's own web host, the page cannot see the app.
}
const page = document.documentElement
page.dataset.language = (app?.lang || navigator.language).startsWith('zh') ? 'zh' : 'en'
if (app?.dataset.theme) page.style.colorScheme = app.dataset.theme
