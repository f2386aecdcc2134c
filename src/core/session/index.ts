export {
  initAppStore,
  loadSessionFromUserInfo,
  saveAppSettings,
  settings,
  type AppSettings,
} from './app-settings'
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
export {
  isSessionTokenValid,
  isSessionValid,
  session,
  type ManagedUser,
  type ManageType,
  type UserSession,
} from './user-session'
