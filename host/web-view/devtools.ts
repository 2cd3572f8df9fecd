import { EventEmitter } from 'node:events'
import type { Readable, Writable } from 'node:stream'
import type { ProtocolMapping } from 'devtools-protocol/types/protocol-mapping.js'

type Commands = ProtocolMapping.Commands
type Events = ProtocolMapping.Events
type Message = {
  id?: number
  method?: string
  sessionId?: string
  params?: unknown
  result?: unknown
  error?: { message: string }
}

/** The browser as a whole, or one of its pages. */
export type Session = {
  send: <Name extends keyof Commands>(
    method: Name,
    ...params: Commands[Name]['paramsType']
  ) => Promise<Commands[Name]['returnType']>
  /** A listener's failure is ignored: the page that it talks to may close at any moment. */
  on: <Name extends keyof Events>(event: Name, listener: (record: Events[Name][0]) => unknown) => void
}

export const ignoreFailure = (work: Promise<unknown>): Promise<unknown> => work.catch(() => {})

/** The DevTools protocol over a pipe: JSON messages, each ended by a zero byte. */
export function connectDevTools(toBrowser: Writable, fromBrowser: Readable) {
  const sessions = new Map<string | undefined, EventEmitter>()
  const pending = new Map<number, { sessionId?: string; settle: (answer: Message) => void }>()
  let lastId = 0
  let unfinished = ''
  let ended = false

  function failPending(message: string, sessionId?: string) {
    for (const [id, call] of pending)
      if (!sessionId || call.sessionId === sessionId) {
        pending.delete(id)
        call.settle({ error: { message } })
      }
  }

  function receive(message: Message) {
    if (message.method) sessions.get(message.sessionId)?.emit(message.method, message.params)
    if (!message.id) return
    pending.get(message.id)?.settle(message)
    pending.delete(message.id)
  }

  toBrowser.on('error', () => {})
  fromBrowser.on('error', () => {})
  fromBrowser.setEncoding('utf8').on('data', (text: string) => {
    const messages = (unfinished + text).split('\0')
    unfinished = messages.pop()!
    for (const message of messages) receive(JSON.parse(message))
  })

  function session(sessionId?: string): Session {
    const events = sessions.get(sessionId) ?? new EventEmitter()
    sessions.set(sessionId, events)
    return {
      send: (method, ...[params]) =>
        new Promise((resolve, reject) => {
          if (ended) return reject(new Error('The browser has ended'))
          const settle = ({ result, error }: Message) =>
            error ? reject(new Error(error.message)) : resolve(result as never)
          pending.set(++lastId, { sessionId, settle })
          toBrowser.write(JSON.stringify({ id: lastId, method, params, sessionId }) + '\0')
        }),
      on(event, listener) {
        events.on(event, (record) => void ignoreFailure((async () => listener(record))()))
      },
    }
  }

  const root = session()
  root.on('Target.detachedFromTarget', ({ sessionId }) => {
    sessions.delete(sessionId)
    failPending('The page was closed', sessionId)
  })

  function end() {
    ended = true
    failPending('The browser has ended')
  }
  return { root, session, end }
}
