import { createServer, type Server, type Socket } from 'node:net'
import { createInterface } from 'node:readline'

export type Answer = string | Buffer | (string | Buffer)[]

/** What one client is told. */
export interface Conversation {
  greeting: string
  /** What is said to a line, maybe in several pieces. */
  answer(line: string): Promise<Answer> | Answer
  /** That was the last answer. */
  ended: boolean
}

/** A server that speaks in lines: each is answered before the next is looked at. */
export function lineServer(start: () => Conversation): Server {
  return createServer((socket) => {
    // A client may hang up at any time.
    converse(socket, start()).catch(() => socket.destroy())
  })
}

async function converse(socket: Socket, conversation: Conversation) {
  socket.on('error', () => socket.destroy())
  socket.setNoDelay(true)
  socket.write(conversation.greeting)
  for await (const line of createInterface({ input: socket })) {
    for (const piece of [await conversation.answer(line)].flat()) socket.write(piece)
    if (conversation.ended) break
  }
  socket.end()
}
