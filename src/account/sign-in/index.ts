export { signInHolder } from './sign-in-holder'
export { startupHolder } from './startup-holder'
