import { ref } from 'vue'

/** Changes with the avatars, which then load anew. Others may have changed theirs since the last start. */
export const avatarVersion = ref(Date.now())

/** Where the server has a user's avatar. Size 0: the picture itself. */
export function avatarAddress(userCode: string, size: number) {
  return `file/image/avatar?user_code=${encodeURIComponent(userCode)}&avatar_size=${size}`
}
