/*
 * Turns socket frames into typed messages and builds the JSON for a chat text going the other way.
 * Parsing reads a frame as a JSON map, requires whole numbers for its two codes and finds the kind
 * by searching one table for the code. The names in that table are also the type of a message's
 * kind, and outgoing texts take their code from it, so a changed number affects both directions.
 */
import { formatDateTimeText } from '@/core/dates'
import { isJsonMap, parseJsonMap, textOf, type JsonMap } from '@/core/json'

/** The kinds of messages by their codes on the wire. */
const codes = {
  mt_Message_Login: -1000,
  mt_Message_Logout: -1001,
  mt_Message_LoadUnRead: -1002,
  mt_Message_ChangeUserStatus: -1003,
  mt_Save_Sys: 1,
  mt_Save_Audit: 2,
  mt_Save_Chat: 3,
  mt_Save_Act: 4,
  mt_Save_Bulletin: 5,
  mt_Save_Remind: 6,
  mt_Save_ModuleTrans: 9,
  mt_Save_PriceReminder: 10,
  mt_Save_BulletinBill: 11,
  mt_Message_Sys: 100,
  mt_Message_SysTrig: 101,
  mt_Message_Audit: 200,
  mt_Message_Chat: 301,
  mt_Message_ChatBatch: 302,
  mt_Message_ChatGroup: 305,
  mt_Message_SendFileAsk: 306,
  mt_Message_SendFileCancel: 307,
  mt_Message_ReadFileAgree: 308,
  mt_Message_ReadFileCancel: 309,
  mt_Message_SendFileContent: 310,
  mt_Message_ReadFileRequest: 311,
  mt_Message_ReadFileSucceed: 312,
  mt_Message_SendOfflineFile: 313,
  mt_Message_Act: 400,
  mt_Message_Bulletin: 500,
  mt_Message_BulletinBill: 501,
  mt_Message_Remind: 600,
  mt_Message_PriceReminder: 700,
  mt_Message_ModuleTans: 9999,
  mt_Message_DotNet: 10000,
  mt_Message_Unknown: 0,
}
type WebSocketMessageType = keyof typeof codes

const chatMessageKinds: readonly WebSocketMessageType[] = [
  'mt_Save_Chat',
  'mt_Message_Chat',
  'mt_Message_ChatBatch',
  'mt_Message_ChatGroup',
  'mt_Message_SendOfflineFile',
]
const onlineStatusKinds: readonly WebSocketMessageType[] = ['mt_Message_Login', 'mt_Message_Logout']

/** What the server tells over the socket. */
export class SocketMessage {
  constructor(
    readonly kind: WebSocketMessageType,
    /** A user's code; for logins and logouts several of them, with commas between. */
    readonly from_user: string,
    readonly payload: JsonMap,
    /** 0: all is well. */
    readonly err_code: unknown,
    readonly err_msg: string,
  ) {}

  /**
   * Decides how the socket service treats a message whose err_code is not 0: if this is true, an
   * error toast appears and no event is fired.
   */
  get concernsChat() {
    return [...chatMessageKinds, ...onlineStatusKinds].includes(this.kind)
  }
}

/** Nothing for a frame that is no message. */
export function parseSocketMessage(text: string): SocketMessage | undefined {
  const map = parseJsonMap(text)
  if (!map) return undefined
  const { err_code, message_type, from_user, payload, err_msg } = map
  // A missing or null code counts as 0 in this check, while a text such as "301" is no integer and
  // makes the whole frame be ignored.
  if (![err_code ?? 0, message_type ?? 0].every(Number.isInteger)) return undefined
  return new SocketMessage(
    webSocketMessageTypeFromCode(message_type),
    textOf(from_user),
    isJsonMap(payload) ? payload : {},
    err_code,
    textOf(err_msg),
  )
}

function webSocketMessageTypeFromCode(code: unknown): WebSocketMessageType {
  // The comparison is strict and by value: 305 gives mt_Message_ChatGroup, while 7 or a missing
  // code matches nothing and ends as mt_Message_Unknown.
  for (const kind in codes) if (isKind(kind) && codes[kind] === code) return kind
  return 'mt_Message_Unknown'
}

const isKind = (name: string): name is WebSocketMessageType => name in codes

interface ChatEnvelope {
  /** The sender's own code. */
  from_user: string
  /** A user's code or a group's id. */
  to: { user_code: string } | { group_id: number }
  /**
   * Sent twice, once beside the payload and once inside it.
   */
  request_id: string
  message: string
}

/** A chat text as it goes to the server. */
export function encodeChatEnvelopeJson({ from_user, to, request_id, message }: ChatEnvelope) {
  // The recipient's shape decides the form: a group_id of 7 leaves to_user empty and gives a
  // payload with message_type 1 and that id, while a user_code appears both in to_user and in a
  // payload with message_type 0.
  const isGroup = 'group_id' in to
  return JSON.stringify({
    message_type: codes.mt_Save_Chat,
    from_user,
    to_user: isGroup ? '' : to.user_code,
    send_time: formatDateTimeText(new Date()),
    request_id,
    payload: { message_type: isGroup ? 1 : 0, ...to, request_id, message },
  })
}
