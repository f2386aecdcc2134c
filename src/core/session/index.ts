export { initAppStore, saveAppSettings, settings } from './app-settings'
export { currentUserDisplayName } from './login-profile'
export {
  checkLogin,
  loadSignedInData,
  login,
  LoginError,
  restoreSession,
  signInSteps,
  signOut,
  startSignedInSession,
} from './sign-in'
export {
  currentSession,
  databaseNameOf,
  perSession,
  setCurrentSession,
  UserSession,
  type ManagedUser,
} from './user-session'
