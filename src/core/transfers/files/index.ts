export * from './local-files'
export * from './names'
export * from './pictures'
