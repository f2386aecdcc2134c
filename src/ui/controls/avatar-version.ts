import { ref } from 'vue'

/** Counts the changes of avatars: what is on the screen then loads anew. */
export const avatarVersion = ref(0)
