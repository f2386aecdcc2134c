export { SignInHolder, signInHolder } from './sign-in-holder'
export { StartupHolder, startupHolder } from './startup-holder'
