/*
 * Compares masked texts with exact expectations, among them escaped and cut-off JSON, and limits
 * the processor time that long repetitive input may take.
 */
import { expect, it } from 'vitest'
import { withoutSecrets } from './secrets'

/**
 * Stringified twice, the quotes around the token carry one backslash and the quote inside it
 * three, so only their number tells where the value ends.
 */
const nested = JSON.stringify({ body: JSON.stringify({ token: 'a"b', user: 'demo' }) })

it.each([
  ['{"user":"demo","password":"a\\"b, c","id":1}', '{"user":"demo","password":***,"id":1}'],
  ['{"tokens":["a","b]"],"id":1}', '{"tokens":***,"id":1}'],
  ['{"Secret" : {"a":[1,{"b":2}]}, "id":1}', '{"Secret" : ***, "id":1}'],
  ['[{"old_pwd":12},{"new_pwd":null}]', '[{"old_pwd":***},{"new_pwd":***}]'],
  [nested, String.raw`{"body":"{\"token\":***,\"user\":\"demo\"}"}`],
  ['{"pwd":"a\\\\","token":"b"}', '{"pwd":***,"token":***}'],
  ['{"id":1,"access_token":"cut o', '{"id":1,"access_token":***'],
  ['the token is missing', 'the token is missing'],
])('shows of %s only %s', (text, shown) => {
  expect(withoutSecrets(text)).toBe(shown)
})

it.each(['token ', '"token', '\\', '"token":"', '{"token":['])(
  'takes no longer for a long text of %s',
  (piece) => {
    const start = process.cpuUsage()
    // `repeat` drops a fraction: nine characters come 26,666 times.
    withoutSecrets(piece.repeat(240_000 / piece.length))
    // In microseconds, so half a second of computing; time spent waiting doesn't count.
    expect(process.cpuUsage(start).user).toBeLessThan(500_000)
  },
)
