import { call } from '../calls.ts'

const kinds = [
  { track_id: 1, track_name: '大货跟单' },
  { track_id: 2, track_name: '样品跟单' },
  { track_id: 5, track_name: 'LC documents' },
]

export default () => ({
  /** The kinds of follow-ups that the company has made for itself. */
  'tracking/configs': call({ module_id: 'integer' }, () => kinds),
})
