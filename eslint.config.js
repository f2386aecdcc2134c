import vue from 'eslint-plugin-vue'
import typescript from 'typescript-eslint'

// oxlint covers the scripts; only the templates are checked here.
export default [
  ...vue.configs['flat/essential'],
  { files: ['**/*.vue'], languageOptions: { parserOptions: { parser: typescript.parser } } },
]
