/*
 * Draws an agent's logo as emoji text or as an image, with a generic icon to fall back on. A given
 * logo wins over the lookup by backend; one flagged as a fallback skips both, which leaves the
 * image without an address.
 */
import { Bot } from 'lucide-react';
import { CurrentColorImage } from '../../base/widgets/CurrentColorImage.tsx';
import styles from './AgentLogo.module.css';
import { resolveAgentLogo, useAgentLogos } from './logos.ts';

interface AgentLogoProps {
  backend?: string;
  agent_name?: string;
  /** An address or an emoji. Without one, the backend's logo is looked up. */
  agentLogo?: string;
  agentLogoIsEmoji?: boolean;
  agentLogoIsFallback?: boolean;
}

export function AgentLogo({ backend, agent_name, agentLogo, agentLogoIsEmoji, agentLogoIsFallback }: AgentLogoProps) {
  const logos = useAgentLogos();
  // An empty `agentLogo` must lead to the lookup too, hence `||`.
  const logo = agentLogoIsFallback ? undefined : agentLogo || resolveAgentLogo(logos, { backend });
  return (
    <span className={styles.box}>
      {logo && agentLogo && agentLogoIsEmoji ? (
        logo
      ) : (
        <CurrentColorImage
          src={logo}
          alt={`${agentLogo ? agent_name || 'agent' : backend} logo`}
          className={styles.image}
          fallback={<Bot className={styles.generic} aria-hidden />}
        />
      )}
    </span>
  );
}
