export { readEnvelope, readJsonMap, refusal, type PageCounts } from './envelope'
export { withoutSecrets } from './secrets'
export { getPostData, getPostDataList, onServerMessage, postForResult } from './post-data'
export { RequestError } from './request-error'
export {
  downloadBytes,
  getRequest,
  postMultipart,
  postRequest,
  refreshTokenIfNeeded,
} from './server-requests'
