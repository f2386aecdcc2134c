/** By their numbers in the mark-up. */
const emojis = [
  ...'🙂 😕 😍 😳 😏 😢 😊 🤐 😴 😭 😬 😡 😜 😁 😲'.split(' '),
  ...'🙁 😎 😰 😫 🤮 🤭 🥰 🙄 😤 😋 😪 😨 😓 😄 💂'.split(' '),
  ...'💪 🤬 🤔 🤫 😵 😩 😞 💀 🔨 👋 😅 👃 👏 😖 😈'.split(' '),
  ...'😒 😑 🥱 😠 🥺 😿 👿 😘 😱 😟 🔪 🍉 🍺 🏀 🏓'.split(' '),
  ...'☕ 🍚 🐷 🌹 🥀 💋 💗 💔 🎂 ⚡ 💣 🏹 ⚽ 🐞 💩'.split(' '),
  ...'🌙 🌞 🎁 🤗 👍 👎 🤝 ✌️ 🙏 👉 ✊ 🤏 🤟 🙅 👌'.split(' '),
  ...'💑 😽 🤸 🥶 😾 🌀 🙇 🚶 🤾 🙋 🤩 🕺 😚 🐼 🦁'.split(' '),
  ...'🎉 🧨 🏮 💰 🎤 🛒 📧 😇 🥳 🤲 💢 🍭 🍼 🍜 🍌'.split(' '),
  ...'🛫 🚗 🚄 🚃 🚅 ⛅ ☔ 💵 🐻 💡 🎏 ⏰ 🌂 🎈 💍'.split(' '),
]

/** From "[emoji]0[/emoji]" on to the characters that show them. */
export const emojiTable = new Map(emojis.map((emoji, n) => [`[emoji]${n}[/emoji]`, emoji]))

const codes = new Map([...emojiTable].map(([code, emoji]) => [emoji, code]))
/** Not those that are only a part of another one. Some keyboards end each with a sign that it is to be drawn in colour. */
const anyEmoji = new RegExp(
  `(?<!\\u200d)(${emojis.join('|')})\\ufe0f?(?![\\u200d\\ufe0f\\u{1f3fb}-\\u{1f3ff}])`,
  'gu',
)

/** What is typed with emoji as it travels: not every program that gets it can draw the characters. */
export function encodeEmojis(text: string) {
  return text.replace(anyEmoji, (typed, emoji: string) => codes.get(emoji) ?? typed)
}
