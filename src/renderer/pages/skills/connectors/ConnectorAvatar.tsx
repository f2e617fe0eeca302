import exa from '@lobehub/icons-static-svg/icons/exa.svg';
import tavily from '@lobehub/icons-static-svg/icons/tavily.svg';
import atlassian from 'simple-icons/icons/atlassian.svg';
import baidu from 'simple-icons/icons/baidu.svg';
import cloudflare from 'simple-icons/icons/cloudflare.svg';
import github from 'simple-icons/icons/github.svg';
import huggingface from 'simple-icons/icons/huggingface.svg';
import linear from 'simple-icons/icons/linear.svg';
import neon from 'simple-icons/icons/neon.svg';
import notion from 'simple-icons/icons/notion.svg';
import postman from 'simple-icons/icons/postman.svg';
import render from 'simple-icons/icons/render.svg';
import sentry from 'simple-icons/icons/sentry.svg';
import stripe from 'simple-icons/icons/stripe.svg';
import supabase from 'simple-icons/icons/supabase.svg';
import todoist from 'simple-icons/icons/todoist.svg';
import { MarketAvatar } from '../parts/MarketAvatar.tsx';
import parts from '../parts/parts.module.css';
import type { Connector } from './connector.ts';

const LOGOS: Record<string, string> = {
  atlassian,
  'baidu-maps': baidu,
  cloudflare,
  exa,
  github,
  huggingface,
  linear,
  neon,
  notion,
  postman,
  render,
  sentry,
  stripe,
  supabase,
  tavily,
  todoist,
};

export function ConnectorAvatar({ connector: { id, name } }: { connector: Connector }) {
  const logo = LOGOS[id];
  if (!logo) return <MarketAvatar name={name} />;
  return (
    <span className={parts.avatar} aria-hidden>
      <span className={parts.logo} style={{ maskImage: `url("${logo}")` }} />
    </span>
  );
}
