import { Bird, Gamepad2, Hash, MessageCircle, MessagesSquare, Send, Zap } from 'lucide-react';
import { BUILTIN_CHANNELS, type BuiltinChannelId } from './platforms.ts';

/** Plain signs in each platform's colour; the platforms' own marks are not ours to ship. */
const LOGOS = {
  telegram: [Send, '#229ed9'],
  slack: [Hash, '#e01e5a'],
  discord: [Gamepad2, '#5865f2'],
  lark: [Bird, '#3370ff'],
  dingtalk: [Zap, '#0089ff'],
  weixin: [MessageCircle, '#07c160'],
  wecom: [MessagesSquare, '#2f7dcd'],
} as const;

export function ChannelLogo({ id }: { id: BuiltinChannelId }) {
  const [Icon, color] = LOGOS[id];
  const name = BUILTIN_CHANNELS[id];
  return (
    <span role="img" title={name} aria-label={name} style={{ display: 'flex', color }}>
      <Icon size={14} aria-hidden />
    </span>
  );
}
