export { eitherSignal } from './either-signal'
export { findRefusal, readEnvelope, readJsonMap, refusal, type PageCounts } from './envelope'
export { withoutSecrets } from './secrets'
export { RequestError, toRequestError } from './request-error'
export {
  buildServerBaseUrl,
  CONNECT_TIMEOUT,
  onServerMessage,
  RENEWAL_TIMEOUT,
  ServerRequests,
  START_TIMEOUT,
  type ServerAddress,
} from './server-requests'
