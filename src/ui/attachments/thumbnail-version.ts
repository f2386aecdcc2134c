import { ref } from 'vue'

/** Changes when the records of the server may have other pictures than before; 0: not since the start. */
export const thumbnailVersion = ref(0)

export function renewThumbnails() {
  thumbnailVersion.value = Date.now()
}
