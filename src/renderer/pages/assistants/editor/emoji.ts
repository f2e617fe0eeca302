/*
 * Holds the emojis offered as avatars, by category, and keeps the recently chosen ones in local
 * storage.
 */
import { readStoredTexts, writeStored } from '../../../base/platform/local-storage.ts';

const RECENT_KEY = 'kestui.emoji.recent';
const MAX_RECENT_EMOJIS = 24;

const category = (id: string, icon: string, emojis = '') => ({
  id,
  label: `settings.emojiCategories.${id}`,
  icon,
  emojis: emojis.split(' ').filter(Boolean),
});

export const EMOJI_CATEGORIES = [
  category('recent', '🕘'),
  category(
    'smileys',
    '😀',
    '😀 😃 😄 😁 😆 😅 😂 🙂 😉 😊 😇 🥰 😍 🤩 😋 😜 🤪 🤗 🤔 🤫 😐 😏 😌 😴 🤠 🥳 😎 🤓 🧐 😮 🥺 😤 😈 👻 👽 👾 🤖 😺 🧙 🥷 🦸 🧑‍💻 🧑‍🔬 🧑‍🎨 🧑‍🏫 🧑‍🍳 🧑‍🚀 🧠',
  ),
  category(
    'nature',
    '🐱',
    '🐶 🐱 🐭 🐰 🦊 🐻 🐼 🐨 🐯 🦁 🐮 🐷 🐸 🐵 🐧 🐦 🦉 🦄 🐝 🦋 🐢 🐍 🐙 🦀 🐬 🐳 🐘 🦒 🌵 🌲 🌱 🍀 🍁 🌸 🌻 🌙 ⭐ 🌈 🔥 🌊',
  ),
  category(
    'food',
    '🍎',
    '🍎 🍊 🍋 🍌 🍉 🍇 🍓 🍒 🍑 🍍 🥝 🥑 🥕 🌽 🥐 🍞 🧀 🍳 🍔 🍕 🌮 🥗 🍜 🍣 🥟 🍦 🍰 🍩 🍪 ☕ 🍵 🧋',
  ),
  category(
    'objects',
    '💡',
    '💡 💻 📱 📷 🎬 🎧 🎨 🎮 🎯 🎲 🏆 📚 📖 📝 📊 📈 📅 📌 📎 📁 📦 📬 💼 💰 🔍 🔑 🔒 🔧 🧰 🧪 🔬 🔭 🧭 ⏰ 🚀 🚗 🏠 🌍 🎓 🧩',
  ),
  category(
    'symbols',
    '✨',
    '✨ ⚡ 💥 💫 💬 💭 💯 ✅ ❌ ❓ ❗ 🔔 🎵 💎 ❤️ 🧡 💛 💚 💙 💜 🔴 🟠 🟡 🟢 🔵 🟣 🔶 🔷 🚩 🏁 ♻️ ♾️',
  ),
];

export function readRecentEmojis(): string[] {
  return readStoredTexts(RECENT_KEY);
}

export function rememberEmoji(emoji: string): void {
  // A Set keeps the first of two equal entries, so a repeated emoji moves to the front: choosing a
  // from b, a, c gives a, b, c. Past 24, the oldest drops out.
  writeStored(RECENT_KEY, JSON.stringify([...new Set([emoji, ...readRecentEmojis()])].slice(0, MAX_RECENT_EMOJIS)));
}
