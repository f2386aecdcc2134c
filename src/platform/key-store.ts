import { isNative } from './runtime'
import { fromBase64, toBase64 } from './streams/base64'

const KEY_NAME = 'text-key'
const IV_LENGTH = 12

let key: Promise<CryptoKey> | undefined

/** Encrypts a text with a key that stays on this device and that no code can read. */
export async function protectText(text: string): Promise<string> {
  const iv = crypto.getRandomValues(new Uint8Array(IV_LENGTH))
  const content = await crypto.subtle.encrypt(
    { name: 'AES-GCM', iv },
    await deviceKey(),
    new TextEncoder().encode(text),
  )
  return toBase64(new Uint8Array([...iv, ...new Uint8Array(content)]))
}

/** The text behind a protected one; undefined when this device's key did not make it. */
export async function revealText(text: string): Promise<string | undefined> {
  try {
    const bytes = fromBase64(text)
    const content = await crypto.subtle.decrypt(
      { name: 'AES-GCM', iv: bytes.subarray(0, IV_LENGTH) },
      await deviceKey(),
      bytes.subarray(IV_LENGTH),
    )
    return new TextDecoder().decode(content)
  } catch {
    return undefined
  }
}

function deviceKey() {
  key ??= (isNative ? phoneKey() : browserKey()).catch((error: unknown) => {
    key = undefined
    throw error
  })
  return key
}

async function phoneKey() {
  const { KeychainAccess, SecureStorage } = await import('@aparajita/capacitor-secure-storage')
  // A key that the phone can no longer read is lost for good; a new one lets the user sign in again.
  const stored = await SecureStorage.get(KEY_NAME, false).catch(() => null)
  const isStored = typeof stored === 'string'
  const bytes = isStored ? fromBase64(stored) : crypto.getRandomValues(new Uint8Array(32))
  if (!isStored) {
    const access = KeychainAccess.afterFirstUnlockThisDeviceOnly
    await SecureStorage.set(KEY_NAME, toBase64(bytes), false, false, access)
  }
  return crypto.subtle.importKey('raw', bytes, 'AES-GCM', false, ['encrypt', 'decrypt'])
}

async function browserKey() {
  const fresh = await crypto.subtle.generateKey({ name: 'AES-GCM', length: 256 }, false, [
    'encrypt',
    'decrypt',
  ])
  // In a browser that keeps nothing the key lives as long as the page.
  return keptKey(fresh).catch(() => fresh)
}

/** The key that the browser keeps, which is the given one from now on if there was none. */
async function keptKey(fresh: CryptoKey) {
  const opening = indexedDB.open('keys', 1)
  opening.addEventListener('upgradeneeded', () => opening.result.createObjectStore('keys'))
  const database = await settled(opening)
  try {
    // In one transaction, so that two pages that start together agree on one key.
    const keys = database.transaction('keys', 'readwrite').objectStore('keys')
    const stored: unknown = await settled(keys.get(KEY_NAME))
    if (stored instanceof CryptoKey) return stored
    await settled(keys.put(fresh, KEY_NAME))
    return fresh
  } finally {
    database.close()
  }
}

function settled<Result>(request: IDBRequest<Result>) {
  return new Promise<Result>((resolve, reject) => {
    request.addEventListener('success', () => resolve(request.result))
    request.addEventListener('error', () => reject(request.error ?? new Error('No key is kept')))
  })
}
