export { eitherSignal } from './either-signal'
export { findRefusal, readEnvelope, readJsonMap, refusal, type PageCounts } from './envelope'
export { withoutSecrets } from './secrets'
export { RequestError, toRequestError } from './request-error'
export {
  buildServerBaseUrl,
  onServerMessage,
  RENEWAL_TIMEOUT,
  ServerRequests,
  type ServerAddress,
} from './server-requests'
