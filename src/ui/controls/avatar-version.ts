import { ref } from 'vue'

/** Changes with the avatars, which then load anew. Others may have changed theirs since the last start. */
export const avatarVersion = ref(Date.now())
