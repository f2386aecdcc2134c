import { createServer, type Server, type Socket } from 'node:net'
import { createInterface } from 'node:readline'

/** Answers one line of a client; `undefined` ends the conversation after it was sent. */
export type Answer = string | Buffer | (string | Buffer)[]

export interface Conversation {
  greeting: string
  /** What is said to a line, piece by piece; true at `ends` when that was the last. */
  answer(line: string): Promise<Answer> | Answer
  ended: boolean
}

/** A server that speaks in lines: each is answered before the next is looked at. */
export function lineServer(start: () => Conversation): Server {
  return createServer((socket) => void converse(socket, start()))
}

async function converse(socket: Socket, conversation: Conversation) {
  socket.on('error', () => socket.destroy())
  socket.write(conversation.greeting)
  for await (const line of createInterface({ input: socket })) {
    for (const piece of [await conversation.answer(line)].flat()) socket.write(piece)
    if (conversation.ended) break
  }
  socket.end()
}
