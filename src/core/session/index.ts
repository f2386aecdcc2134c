export { initAppStore, loadSessionFromUserInfo, saveAppSettings, settings } from './app-settings'
export { currentUserDisplayName, loadLoginProfile } from './login-profile'
export {
  checkLogin,
  loadSignedInData,
  login,
  LoginError,
  signInSteps,
  signOut,
  startSignedInSession,
} from './sign-in'
export { isSessionTokenValid, isSessionValid, session, type ManagedUser } from './user-session'
