export { askToSignInAgain } from './sign-in-again'
export { signInHolder } from './sign-in-holder'
export { startupHolder } from './startup-holder'
