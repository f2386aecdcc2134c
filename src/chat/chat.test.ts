/*
 * Drives one signed-in user, demo, through conversations against a sample server: the tests speak
 * as the other users through its store and watch what the conversation, the outbox and the list of
 * recent conversations make of it. Server, sign-in, socket and directory are set up once and
 * shared, so what one test says is still there for the next, and the order of the tests counts.
 * Each test starts with an open conversation with buyer. Trouble is staged by disturbing or
 * holding calls, silencing the chat or closing the channel, and a test lifts it again for those
 * after it.
 */
import { pause } from '@/core/pause'
import { afterEach, beforeAll, beforeEach, expect, it, vi } from 'vitest'
import {
  currentSession,
  login,
  onSignInLost,
  signInAgain,
  signOut,
  startSignedInSession,
} from '@/core/session'
import { pickFiles } from '@/platform/pickers'
import { overlay } from '@/ui/overlay'
import { connectSampleServer } from '../../tests/unit/sample-server.ts'
import { Refusal } from '../../sample-server/calls.ts'
import { frameKinds } from '../../sample-server/chat/chat.ts'
import { Conversation } from './conversation/conversation'
import { outbox } from './conversation/outbox'
import { chatDirectory } from './directory/directory'
import { ChatHomePage } from './home/chat-home-page'
import { recentConversations } from './recent/recent-conversations'
import { messageSocket } from './socket/message-socket'
import { times } from './times'

// Vitest lifts this call above the imports, so the modules that open the picker get the mock as
// well. It answers undefined until the test about pictures gives it files.
vi.mock('@/platform/pickers', () => ({ pickFiles: vi.fn(), mostPictures: Infinity }))

/**
 * One store serves the whole run. It goes on taking messages while the server is closed, which the
 * test of the restart relies on.
 */
const server = await connectSampleServer()
const { chat } = server.store

/**
 * Belongs to the running test; afterEach closes only the one that is here at the end.
 */
let conversation: Conversation
/** What somebody says to the signed-in user. */
const say = (text: string, from = 'buyer') =>
  chat.say(from, chat.conversationWith(from, { user_code: 'demo' }), text)
/**
 * The rows run from the newest to the oldest. This takes the newest ones and turns them round, so
 * that expectations read like the talk: rows "two", "one" give ["one", "two"].
 */
const shown = (count = 3) =>
  conversation.list.rows
    .slice(0, count)
    .map(({ content }) => content)
    .toReversed()
/**
 * The two ends learn of a connection or its loss at different moments. This asks the server's
 * side, the next one the device's.
 */
const connected = () => vi.waitFor(() => expect(chat.isOnline('demo')).toBe(true))
const disconnected = () => vi.waitFor(() => expect(messageSocket().isOpen).toBe(false))

/**
 * Does not close the former conversation, which would go on listening; tests that mind call
 * close() first. A first page that fails does not reject here, so a test can open a conversation
 * while chat/pull is disturbed and go on.
 */
async function open(code = 'buyer') {
  const user = chatDirectory().findChatUserByCode(code)
  if (!user) throw new Error(`no user ${code}`)
  conversation = new Conversation(user)
  await conversation.list.loadMore()
}

/**
 * Takes the way of the input bar, through the kept text. It resolves once the message has left the
 * device or could not leave, not when the receipt is there, so the status has to be waited for.
 */
function send(text: string) {
  conversation.text = text
  return conversation.sendTextMessage()
}

beforeAll(async () => {
  // Changes the shared object before the socket connects. With read at 10 ms a message is reported
  // as read after 10 ms, and a conversation looks back 20 ms after it heard something.
  Object.assign(times, { reconnect: 50, read: 10 })
  await startSignedInSession(await login('demo123', 'demo'))
  // Not awaited, as beforeEach waits until both ends see the connection.
  void messageSocket().connectMessageSocket()
  await chatDirectory().loadChatDirectory()
})
beforeEach(async () => {
  overlay.hide()
  // One test raises this to a minute. Left like that, messages without a receipt would stay
  // "Sending" for longer than waitFor has patience, which is one second by default.
  times.receipt = 200
  await connected()
  await vi.waitFor(() => expect(messageSocket().isOpen).toBe(true))
  await open()
})
afterEach(() => {
  conversation.close()
  // Without a second argument a disturbance is lifted, so that a test which failed halfway does
  // not spoil the next one.
  server.disturb('chat/pull')
})

it('says and hears, shows every message once and tells what was read', async () => {
  say('one')
  await vi.waitFor(() => expect(shown(1)).toEqual(['one']))
  await send('two 🙂')
  expect(conversation.list.rows[0]).toMatchObject({ sendStatus: 'Sending' })
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Success'))
  // The text is encoded before it is sent, so the row holds the mark-up and not the emoji itself.
  expect(shown(2)).toEqual(['one', 'two [emoji]0[/emoji]'])

  // Both directions share one conversation in the store: asked from the side of buyer, the last
  // message may be one that demo wrote. Nobody reads for buyer here, so that one stays unread.
  const unreadOf = (code: string) =>
    chat.conversationWith('buyer', { user_code: 'demo' }).messages.at(-1)?.unreadBy.has(code)
  expect(unreadOf('buyer')).toBe(true)
  say('three')
  await vi.waitFor(() => expect(unreadOf('demo')).toBe(false))
  conversation.setInSight(false)
  say('four')
  await vi.waitFor(() => expect(shown(1)).toEqual(['four']))
  // Ten times the wait before a message is reported as read. Without the pause the next line would
  // hold merely because nothing had been sent yet.
  await pause(10 * times.read)
  expect(unreadOf('demo')).toBe(true)
  conversation.setInSight(true)
  await vi.waitFor(() => expect(unreadOf('demo')).toBe(false))

  // The history knows the messages by the same ids.
  for (let pages = 0; pages < 5; pages++) await conversation.list.loadMore()
  // The page from open() and five more have at least ten new rows each, which makes sixty, besides
  // what was said live. The bound makes sure that history and live messages really met in one
  // list.
  expect(conversation.list.rows.length).toBeGreaterThan(50)
  const keys = conversation.list.rows.map(({ id }) => id)
  expect(new Set(keys).size).toBe(keys.length)
  // The defaults are for the type only, as an id may be undefined. Equal to its sorted copy means
  // strictly from new to old, since the line before has ruled out doubles.
  expect(keys).toEqual(keys.toSorted((a = 0, b = 0) => b - a))
})

it('puts doubled and late messages where they belong, and others nowhere', async () => {
  const record = (id: number, content: string) => ({ id, content, send_from: 'buyer' })
  const tell = (from_user: string, ...messages: object[]) =>
    chat.tell('demo', { message_type: frameKinds.chat, from_user, payload: { messages } })
  // A payload that is no record with messages must be passed over without stopping the frames
  // behind it.
  chat.tell('demo', { message_type: frameKinds.chat, payload: [1] })
  tell('buyer', record(900_003, 'third'))
  // Codes are compared regardless of case, so "BUYER" is the same partner. 900003 comes a second
  // time and must not get a second row, while 900001 has to go below it.
  tell('BUYER', record(900_001, 'first'), record(900_003, 'third'))
  tell('linyue', record(900_004, 'for somebody else'))
  tell('buyer', { content: 'without an id' })
  tell('buyer', record(900_002, 'second'))
  await vi.waitFor(() => expect(shown()).toEqual(['first', 'second', 'third']))
  // Nobody has said that it was read.
  const told = () => server.requests.filter(({ path }) => path === 'message/read-status')
  // The record carries no is_read and so counts as unread. It arrived last but is not the newest,
  // so this also shows that reading is reported for each message and not just for the top one.
  // Each frame is reported by its own request, hence the search through all of them.
  await vi.waitFor(() => expect(JSON.stringify(told())).toContain('"id":900002'))
})

it('has an own message once and in its place, though the receipt comes late and the history knows no request', async () => {
  const { messages } = chat.conversationWith('demo', { user_code: 'buyer' })
  const count = messages.length
  // The connection must last.
  times.receipt = 60_000
  // The server still stores what it gets but tells nobody. The test then sends the frames by hand,
  // in the order it wants to try.
  chat.silent = true
  await send('question')
  await vi.waitFor(() => expect(messages.length).toBe(count + 1))
  const question = messages[count]
  if (!question) throw new Error('not kept')
  // The history would tell.
  server.disturb('chat/pull', { status: 503, body: '' })
  const answer = say('answer')
  chat.silent = false
  const record = { id: answer.id, content: 'answer', send_from: 'buyer' }
  const frame = { message_type: frameKinds.chat, from_user: 'buyer' }
  chat.tell('demo', { ...frame, payload: { messages: [record] } })
  // Without an id an own message that is being sent has the place Infinity, so the question stands
  // last although it was stored before the answer.
  await vi.waitFor(() => expect(shown(2)).toEqual(['answer', 'question']))
  // A group may hear of the message before its sender has the receipt.
  const own = { id: question.id, content: 'question', send_from: 'demo' }
  chat.tell('demo', { ...frame, payload: { messages: [own] } })
  const receipt = { id: question.id, request_id: question.requestId }
  chat.tell('demo', { message_type: frameKinds.save, payload: receipt })
  // The frame brought the question as a row of its own, with its id as key. The receipt gives the
  // same id to the row sent from here; the double is dropped and the question moves to its real
  // place before the answer.
  await vi.waitFor(() => expect(shown(2)).toEqual(['question', 'answer']))
  server.disturb('chat/pull')

  // From here on the history gives the question without its request.
  question.requestId = ''
  // Nobody tells this device what the user writes on another one.
  chat.say('demo', chat.conversationWith('demo', { user_code: 'buyer' }), 'on the phone')
  say('heard')
  // No frame tells of the message from the phone. It comes because "heard" makes the conversation
  // look back shortly after and pull the newest page.
  await vi.waitFor(() => expect(shown(2)).toEqual(['on the phone', 'heard']))
  chat.say('demo', chat.conversationWith('demo', { user_code: 'buyer' }), 'and again')
  // What is said during the gap reaches no socket, so the rest can only come from the catching up
  // after the new connection.
  messageSocket().closeChannel()
  await disconnected()
  say('afterwards')
  const all = ['question', 'answer', 'on the phone', 'heard', 'and again', 'afterwards']
  await vi.waitFor(() => expect(shown(6)).toEqual(all))
  // Looks further back than the six rows above, where a second copy could have hidden.
  expect(shown(10).filter((text) => text === 'question')).toHaveLength(1)
})

it('catches up after a restart of the server', async () => {
  await open('xuhan')
  say('before', 'xuhan')
  await vi.waitFor(() => expect(shown(1)).toEqual(['before']))
  await server.close()
  await disconnected()

  // What cannot be sent stays where it was typed.
  await send('not yet')
  // Without a connection the text is not taken out of the input. It is still there at the end of
  // this test and is sent then.
  expect([conversation.text, overlay.content?.text]).toEqual(['not yet', 'mail.failed_to_send'])

  // More than two pages of ten, so catching up has to go on from page to page until it meets the
  // last message known to be complete.
  const missed = Array.from({ length: 25 }, (_, index) => `missed ${index}`)
  for (const text of missed) say(text, 'xuhan')
  // The first requests after a restart may go wrong, too.
  server.disturb('chat/pull', { status: 503, body: '' })
  // The same port as before, since the socket knows the server by its old address.
  await server.listen(server.port, '127.0.0.1')
  await connected()
  say('after', 'xuhan')
  // The live message gets through while the pulls still fail. The gap before it must be filled
  // later, not taken for complete.
  await vi.waitFor(() => expect(shown(1)).toEqual(['after']))
  server.disturb('chat/pull')
  await vi.waitFor(() => expect(shown(27)).toEqual(['before', ...missed, 'after']))
  await conversation.sendTextMessage()
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Success'))
})

it('has all of a conversation that did not load at first', async () => {
  conversation.close()
  server.disturb('chat/pull', { status: 503, body: '' })
  await open('linyue')
  for (let n = 0; n < 25; n++) say(`live ${n}`, 'linyue')
  await vi.waitFor(() => expect(shown(1)).toEqual(['live 24']))
  server.disturb('chat/pull')
  const { list } = conversation
  // The bound ends the loop with a failed expectation, not a hang, should the list never come to
  // its end.
  for (let pages = 0; pages < 20 && !list.allLoaded; pages++) await list.loadMore()
  const { messages } = chat.conversationWith('demo', { user_code: 'linyue' })
  // Compared with the whole store at once: nothing missing between the live messages and the
  // history, nothing doubled, nothing out of order.
  expect(list.rows.map(({ id }) => id)).toEqual(messages.map(({ id }) => id).toReversed())
})

it('keeps what could not be sent at the end, also when the history comes later', async () => {
  conversation.close()
  server.disturb('chat/pull', { status: 503, body: '' })
  await open('xuhan')
  chat.silent = true
  await send('lost')
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Failed'))
  // The silent server has stored the message. It is taken out again, or the history would confirm
  // it and the failure would be gone.
  chat.conversationWith('xuhan', { user_code: 'demo' }).messages.pop()
  server.disturb('chat/pull')
  chat.silent = false
  // The history comes by itself.
  await vi.waitFor(() => expect(conversation.list.failed).toBeUndefined())
  await vi.waitFor(() => expect(conversation.list.rows.length).toBeGreaterThan(10))
  // When it was written nobody knew the newest id. The first history to arrive fills that in: if
  // its newest message were 40, the failed one would get the place 40.5, after all of the history
  // but before a later 41.
  expect(shown(1)).toEqual(['lost'])
  say('goes on', 'xuhan')
  await vi.waitFor(() => expect(shown(2)).toEqual(['lost', 'goes on']))
})

it('connects with a new token when the old one has expired', async () => {
  const { token } = currentSession()
  server.store.expireTokens()
  messageSocket().closeChannel()
  await disconnected()
  await vi.waitFor(() => expect(messageSocket().isOpen).toBe(true))
  // The expired token must have been replaced, not merely accepted again.
  expect(currentSession().token).not.toBe(token)
  say('still there')
  await vi.waitFor(() => expect(shown(1)).toEqual(['still there']))
})

it('has the user sign in again, whatever status tells that the server has forgotten him', async () => {
  const caller = vi.spyOn(server.store, 'findCaller').mockImplementation(() => {
    throw new Refusal(403, { zh: '', en: '' })
  })
  onSignInLost(async (session) => {
    // Lifted before the sign-in, so that the server knows its callers again for what follows.
    caller.mockRestore()
    await signInAgain(session, 'demo123')
  })
  server.store.forgetTokens()
  messageSocket().closeChannel()
  await disconnected()
  await vi.waitFor(() => expect(messageSocket().isOpen).toBe(true))
})

it('keeps what is typed, waits for a connection, and leaves one alone that came after the message', async () => {
  conversation.text = 'half a sen'
  conversation.close()
  await open()
  expect(conversation.text).toBe('half a sen')

  // Goes past the conversation, whose own check would keep the text in the input when there is no
  // connection.
  const sendNow = () => outbox().send(outbox().add(conversation.contact, 'too early', 0))
  // Only the channel is closed here, not the socket that holds it, so sending fails at once. After
  // closeChannel() the loss is known, and the same call waits for a new connection.
  messageSocket().channel?.close()
  await expect(sendNow()).rejects.toThrow('common.request_error')
  messageSocket().closeChannel()
  await disconnected()
  await sendNow()
  await vi.waitFor(() => expect(messageSocket().isOpen).toBe(true))
  const { channel } = messageSocket()
  // 400 ms, twice the time allowed for a receipt. The channel must still be the same object then,
  // not merely another open one.
  await pause(2 * times.receipt)
  expect(messageSocket().channel).toBe(channel)
  conversation.text = ''
})

it.each([
  ['a known partner', 'buyer'],
  ['somebody new', 'hejia'],
])('knows its own message to %s again where nothing names its request', async (_, partner) => {
  conversation.close()
  await open(partner)
  const { messages } = chat.conversationWith('demo', { user_code: partner })
  const count = messages.length
  chat.silent = true
  await send('once')
  await vi.waitFor(() => expect(messages.length).toBe(count + 1))
  // Takes the request out of the stored message, so the history can tie it to the sent row only by
  // what else the two have in common.
  Object.assign(messages[count] ?? {}, { requestId: '' })
  // The failure has to be seen before the server speaks again; otherwise the later "Success" could
  // be an ordinary receipt.
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Failed'))
  chat.silent = false
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Success'))
  expect(shown(2).filter((text) => text === 'once')).toHaveLength(1)
})

it('says that a message has failed, and learns later that it has not', async () => {
  chat.silent = true
  await send('receipt lost')
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Failed'))
  chat.silent = false
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Success'))
  expect(shown(2).filter((text) => text === 'receipt lost')).toHaveLength(1)
})

it('tells of a failure also when the conversation was left, and shows the message there', async () => {
  chat.silent = true
  await send('left behind')
  conversation.close()
  // No conversation is open to show the failed row, so the notice names the partner.
  await vi.waitFor(() => expect(overlay.content?.text).toBe('周启明: mail.failed_to_send!'))
  // Another server, so to say: this one has forgotten it.
  chat.conversationWith('buyer', { user_code: 'demo' }).messages.pop()
  chat.silent = false
  await open()
  // A new conversation takes the messages kept by the outbox into its list when it is made, before
  // any history is asked for.
  expect(conversation.list.rows[0]).toMatchObject({
    content: 'left behind',
    sendStatus: 'Failed',
  })
  say('later')
  await vi.waitFor(() => expect(shown(2)).toEqual(['left behind', 'later']))
})

it('has all that was said, also before a message that has failed unseen', async () => {
  conversation.close()
  await open('xuhan')
  chat.silent = true
  await send('unheard')
  conversation.close()
  await vi.waitFor(() => expect(overlay.content?.text).toContain('mail.failed_to_send!'))
  const { messages } = chat.conversationWith('xuhan', { user_code: 'demo' })
  messages.pop()
  chat.silent = false
  for (let n = 0; n < 25; n++) say(`since then ${n}`, 'xuhan')
  await open('xuhan')
  const { list } = conversation
  for (let pages = 0; pages < 20 && !list.allLoaded; pages++) await list.loadMore()
  // The store lacks the failed message, hence one row more than it has. The 25 later ones span
  // several pages, so the failed row must not be taken for the newest one the device has.
  expect(list.rows).toHaveLength(messages.length + 1)
})

it('says nothing of pictures whose upload the user has ended', async () => {
  const { rows } = conversation.list
  const before = rows.length
  const names = ['private.gif', 'wrong.gif']
  vi.mocked(pickFiles).mockResolvedValue(names.map((name) => new File(['GIF89a'], name)))
  let uploads = 0
  // The getter is read anew for each request and counts them: 0 > 0 lets the first upload through,
  // 1 > 0 leaves the second one hanging.
  server.disturb('/file/upload/0', {
    // Only the first one gets through.
    get hang() {
      return uploads++ > 0
    },
  })
  const sending = conversation.pickAndSendPictures()
  await vi.waitFor(() => expect(uploads).toBe(2))
  await pause(100)
  overlay.content?.cancel?.()
  // One picture had been uploaded by then, yet ending the upload means that none is sent.
  expect(await sending).toBe(false)
  expect(rows).toHaveLength(before)
  server.disturb('/file/upload/0')
})

it('shows why the server refuses a message', async () => {
  conversation.close()
  const group = { type: 'group', id: 99, name: '', created_by: '', announcement: '' } as const
  // Made directly, as open() finds users only. The server does not know this group, and its own
  // words must reach the user.
  conversation = new Conversation(group)
  await send('hello')
  await vi.waitFor(() => expect(overlay.content?.text).toBe('没有这个聊天对象'))
  await vi.waitFor(() => expect(conversation.list.rows[0]?.sendStatus).toBe('Failed'))
})

it('lists the conversations with what is unread in them', async () => {
  conversation.close()
  const recent = recentConversations()
  // Nobody has opened the list: the home page wants to know, too.
  await vi.waitFor(() => expect(recent.totalUnreadCount).toBeGreaterThan(0))
  await recent.list.refresh()
  const unread = recent.totalUnreadCount
  const hidden = recent.list.rows.find(({ contact }) => contact.name === '施璇')
  if (!hidden) throw new Error('no such conversation')
  // Actions are taken by their position: 1 hides the conversation, 2 turns its unread mark round.
  // A new action before them would break several tests.
  const hide = recent.list.options.rowActions?.(hidden)[1]
  await hide?.action?.()
  say('new', 'linyue')
  await vi.waitFor(() => expect(recent.totalUnreadCount).toBe(unread + 1))
  expect(recent.list.rows[0]).toMatchObject({ contact: { code: 'linyue' }, content: 'new' })
  expect(recent.list.rows.map(({ contact }) => contact.name)).not.toContain('施璇')
  await open('linyue')
  expect(recent.list.rows[0]).toMatchObject({ unread_count: 0, latest_unread: false })
  // A message whose time the server doesn't tell leaves its conversation where it was.
  const [, , other] = recent.list.rows
  if (!other) throw new Error('too few conversations')
  recent.touchConversation(other.contact, { content: 'some time' })
  const { content, time } = recent.list.rows.find(({ contact }) => contact === other.contact) ?? {}
  expect([content, time]).toEqual(['some time', other.time])
  const group = { type: 'group', id: 99, name: '', created_by: '', announcement: '' } as const
  // Even with a time in 1970 a conversation that was not listed yet comes to the top.
  recent.touchConversation(group, { content: 'long ago', sentAt: new Date(0) })
  expect(recent.list.rows[0]).toMatchObject({ contact: group })
  recent.list.removeRows(['group 99'])

  // Of the newest ones the server hears first that they were read.
  conversation.close()
  for (let n = 0; n < 25; n++) say(`unread ${n}`, 'linyue')
  await vi.waitFor(() => expect(recent.list.rows[0]?.unread_count).toBe(25))
  server.disturb('message/read-status', { status: 502 })
  await open('linyue')
  conversation.close()
  await pause(10 * times.read)
  await recent.list.refresh()
  // The reports have failed and the server still holds all 25 for unread, but a fresh list must
  // not bring back what the user has seen on this device.
  expect(recent.list.rows[0]).toMatchObject({ content: 'unread 24', unread_count: 0 })
  const { messages } = chat.conversationWith('linyue', { user_code: 'demo' })
  const left = () => messages.filter(({ unreadBy }) => unreadBy.has('demo'))
  expect(left()).toHaveLength(25)
  // What it has not heard, it hears when he comes again.
  server.disturb('message/read-status')
  await open('linyue')
  conversation.close()
  await vi.waitFor(() => expect(left()).toEqual([]))
  await pause(10 * times.read)
  await recent.list.refresh()
  say('news', 'linyue')
  await vi.waitFor(() => expect(recent.list.rows[0]).toMatchObject({ content: 'news' }))
  // The count starts anew after the reading: 1, not 26.
  expect(recent.list.rows[0]?.unread_count).toBe(1)

  // Whoever has just woken the app may be quicker than the list.
  const release = server.hold('chat/recently')
  for (let n = 0; n < 25; n++) say(`unread ${n}`, 'linyue')
  await pause(10 * times.read)
  await open('linyue')
  // Whatever count the held list has left, the conversation goes on to older pages as long as the
  // oldest received message it has seen is still unread.
  await vi.waitFor(() => expect(left()).toEqual([]))
  release()
})

it('whoever opens the chats finds what he has read and written on another device', async () => {
  conversation.close()
  const { list } = recentConversations()
  const message = say('for both', 'linyue')
  await vi.waitFor(() => expect(list.rows[0]).toMatchObject({ content: 'for both' }))
  chat.markRead('demo', [message.id])
  chat.say('demo', chat.conversationWith('demo', { user_code: 'linyue' }), 'from the tablet')
  const page = new ChatHomePage()
  await page.start()
  await vi.waitFor(() => expect(list.rows[0]).toMatchObject({ content: 'from the tablet' }))
  expect(list.rows[0]).toMatchObject({ latest_unread: false })
  page.close()
})

it('the server hears of all that was read, though it fails at first and more has come since the count', async () => {
  conversation.close()
  const many = (count: number) => Array.from({ length: count }, () => say('unread', 'xuhan'))
  // More than the 100 that are asked for at once. With the 12 below there are 122: ten seen at
  // first and a page of 100 use up the count of 110, but the oldest one is still unread, so
  // another page is fetched for the rest.
  many(110)
  await recentConversations().list.refresh()
  // Not awaited, so that the next messages arrive after the count was taken and while the first
  // page is on its way.
  const opening = open('xuhan')
  many(12)
  await opening
  // The first page is there, the older ones are still to come.
  const calls = ['chat/pull', 'message/read-status']
  for (const call of calls) server.disturb(call, { status: 503, body: '' })
  await pause(times.reconnect)
  for (const call of calls) server.disturb(call)
  const { messages } = chat.conversationWith('xuhan', { user_code: 'demo' })
  await vi.waitFor(() => expect(messages.some(({ unreadBy }) => unreadBy.has('demo'))).toBe(false))
})

it('lists what the user has said while an older list was on its way', async () => {
  const recent = recentConversations()
  const result = await currentSession().loadData('chat/recently')
  let release = () => {}
  // A promise runs its function at once, so release is the real resolver before the next line.
  const until = new Promise<void>((resolve) => (release = resolve))
  server.disturb('chat/recently', { until, body: JSON.stringify({ err_code: 0, result }) })
  server.requests.length = 0
  const asked = () => server.requests.filter(({ path }) => path === 'chat/recently')
  void recent.follow()
  // The old list must be asked for before the answer is sent, or there would be no race to try.
  await vi.waitFor(() => expect(asked()).toHaveLength(1))
  await send('an answer')
  server.disturb('chat/recently')
  release()
  await vi.waitFor(() => expect(asked().length).toBeGreaterThan(1))
  await vi.waitFor(() => expect(recent.list.rows[0]).toMatchObject({ content: 'an answer' }))
})

it('a conversation stays hidden, and another unread, when that was chosen while the list came anew', async () => {
  const recent = recentConversations()
  const [first, second] = recent.list.rows
  if (!first || !second) throw new Error('too few conversations')
  const release = server.hold('chat/recently')
  void recent.list.refresh()
  await recent.list.options.rowActions?.(first)[1]?.action?.()
  await recent.list.options.rowActions?.(second)[2]?.action?.()
  release()
  await vi.waitFor(() => expect(recent.list.loading).toBeUndefined())
  // The held list was asked for before both choices. The first row stays away, and the second
  // differs from its earlier state in the flag alone.
  expect(recent.list.rows[0]).toEqual({ ...second, latest_unread: !second.latest_unread })
})

it('shows what is new also where the server tells neither a time nor a flag', async () => {
  const recent = recentConversations()
  const contacts = [
    { contact_type: 0, code: 'linyue', unread_count: 2 },
    { contact_type: 0, code: 'xuhan' },
  ]
  const body = JSON.stringify({ err_code: 0, result: { contacts } })
  server.disturb('chat/recently', { body })
  await recent.list.refresh()
  // Without a flag the count decides: 2 unread make the first one news, a missing count becomes 0
  // and leaves the second one read.
  const both = [{ latest_unread: true }, { latest_unread: false, unread_count: 0 }]
  expect(recent.list.rows).toMatchObject(both)
  const [first] = recent.list.rows
  const hide = first && recent.list.options.rowActions?.(first)[1]
  await hide?.action?.()
  expect(recent.list.rows).toHaveLength(1)
  await recent.follow()
  await vi.waitFor(() => expect(recent.list.rows).toMatchObject(both))
  server.disturb('chat/recently')
})

it('gets to know a group that was made meanwhile, and asks for nobody twice who has left', async () => {
  const [group] = chatDirectory().groups
  if (!group) throw new Error('no groups')
  chatDirectory().groups = []
  const recent = recentConversations()
  await recent.list.refresh()
  expect(chatDirectory().findChatGroupById(group.id)).toEqual(group)
  const left = { contact_type: 0, code: 'left', name: 'Left' }
  server.requests.length = 0
  for (let n = 0; n < 2; n++) await chatDirectory().getToKnow([left])
  expect(server.requests.filter(({ path }) => path === 'chat/contacts')).toHaveLength(2)
  expect(chatDirectory().findConversationContact(left)).toMatchObject({ name: 'Left' })
  expect(chatDirectory().findConversationContact({ ...left, contact_type: 2 })).toBeUndefined()
})

it('lets nobody sign out while a message is on its way, and tells when it has not arrived', async () => {
  chat.silent = true
  await send('into the silence')
  conversation.close()
  // Resolves only after the fate of the message is known, so the notice is there without waiting.
  // This test ends the shared session and has to stay the last one.
  await signOut(currentSession())
  chat.silent = false
  expect(overlay.content?.text).toBe('周启明: mail.failed_to_send!')
})
