/**
 * Holds the pages of emoji as plain data: a key, a title, the glyph that stands for the page on
 * its tab, and its glyphs. The glyphs are split at single blanks, not into characters, since one
 * like ✌️ has several code points; a double blank would yield an empty glyph. A glyph may recur on
 * another page, as 🎂 does under food and objects.
 */
export const EMOJI_PAGES = [
  {
    key: 'smileys',
    title: 'Smileys',
    tab: '😀',
    glyphs:
      '😀 😃 😄 😁 😆 😅 🤣 😂 🙂 😉 😊 😇 🥰 😍 😘 😗 😋 😛 🤪 🤨 🧐 🤓 😎 🥳 🤩 😏 😒 😞 😔 😟 😕 🙁 😣 😖 😫 😩 😢 😭 😤 😠 😡 🤬 😱 😨 😰 😥 😳 🥵 🥶 😶 😐 😑 🙄 😯 😲 😵 🤔 🤗 🤐'.split(
        ' ',
      ),
  },
  {
    key: 'gestures',
    title: 'Gestes',
    tab: '👍',
    glyphs: '👍 👎 👌 🤌 🤏 ✌️ 🤞 🤟 🤘 🤙 👈 👉 👆 👇 ☝️ ✋ 🤚 🖐️ 🖖 👋 🤝 🙏 👏 🙌 👐 🤲 💪 🫶 🫰 🤜'.split(
      ' ',
    ),
  },
  {
    key: 'hearts',
    title: 'Cœurs',
    tab: '❤️',
    glyphs: '❤️ 🧡 💛 💚 💙 💜 🖤 🤍 🤎 💔 ❣️ 💕 💞 💓 💗 💖 💘 💝 💟 ♥️'.split(' '),
  },
  {
    key: 'food',
    title: 'Food',
    tab: '🍕',
    glyphs:
      '🍕 🍔 🍟 🌭 🥪 🌮 🌯 🥙 🧆 🥗 🍝 🍜 🍣 🍱 🍤 🍙 🍘 🍚 🥟 🍢 🥘 🍲 🥣 🥧 🍰 🎂 🧁 🍮 🍭 🍬 🍫 🍿 🍩 🍪 🥐 🍞 🥖 🥨 🧀 🥞 🥓 🍳 🥚 🫓 🥯 🍗 🍖 🥩 🍠 🍅 🍆 🥒 🥬 🥦 🌽 🥕 🫑 🥔 🍇 🍈 🍉 🍊 🍋 🍌 🍍 🥭 🍎 🍏 🍐 🍑 🍒 🍓 🫐 🥝 🥥 🥑 ☕ 🍵 🥤 🧃 🧋 🍺 🍷 🥂 🍸 🍹 🍾 🥃 🍶 🧉 🍼'.split(
        ' ',
      ),
  },
  {
    key: 'objects',
    title: 'Objets',
    tab: '⭐',
    glyphs:
      '⭐ 🌟 ✨ ⚡ 🔥 💥 💫 🌈 ☀️ 🌙 ⛅ ☁️ 🌧️ ⛄ ❄️ 🌊 💧 🎉 🎊 🎁 🎈 🎂 🏆 🥇 🥈 🥉 🎯 🎮 🎲 🧩 ⚽ 🏀 🎾 ⚾ 🏐 🏈 🎱 🏓 🏸 🎳 📱 💻 ⌨️ 🖱️ 💾 💿 📷 🎥 📺 📻 🔔 🔕 📢 🔊 🔇 🎵 🎶 🎤 🎧 🎹'.split(
        ' ',
      ),
  },
  {
    key: 'symbols',
    title: 'Symboles',
    tab: '✅',
    glyphs:
      '✅ ❌ ⭕ ❗ ❓ ‼️ ⚠️ 🚫 🆗 🆕 🆙 🆒 🆓 🆖 🅿️ ♻️ ⚜️ 🔱 📛 💯 🔝 🔙 🔚 🔛 🔜 ✔️ ➕ ➖ ➗ 🟢 🟡 🔴 🔵 🟣 🟤 ⚪ ⚫ 🟧 🟦'.split(
        ' ',
      ),
  },
]
