/*
 * Turns a table of absent features into routes, so that requests for them get a defined answer. A
 * path under `lists` answers GET with an empty array; a path under `refused` throws an `ApiError`
 * that names the feature by its key in the table. To add a feature it is enough to extend the
 * table, as `unsupportedRoutes` has no case for a single one.
 */
import type { BackendEventName } from '../../../common/api/backend-events.ts';
import { ApiError } from '../../base/errors.ts';
import { type Method, type Route, route } from '../../base/http/route.ts';

interface Absence {
  /** Answered as empty, since windows add such lists to their own. */
  lists?: string[];
  /**
   * Full paths by method. A path may also stand in `lists`: `/api/remote-agents` gives an empty
   * list to GET and refuses POST.
   */
  refused?: Partial<Record<Method, string[]>>;
}

/**
 * Shortens the table: `below('hub', ['install'])` gives `['/api/hub/install']`.
 */
const below = (base: string, names: string[]) => names.map((name) => `/api/${base}/${name}`);

/** What `ipcBridge` can ask for and this backend does not have. */
const ABSENT: Record<string, Absence> = {
  extensions: {
    lists: [
      '/api/extensions',
      '/api/hub/extensions',
      ...below('extensions', ['acp-adapters', 'agents', 'assistants', 'mcp-servers']),
      ...below('extensions', ['settings-tabs', 'skills', 'themes', 'webui']),
    ],
    refused: {
      GET: ['/api/extensions/agent-activity'],
      POST: [
        ...below('extensions', ['i18n', 'enable', 'disable', 'permissions', 'risk-level']),
        ...below('hub', ['install', 'uninstall', 'retry-install', 'check-updates', 'update']),
      ],
    },
  },
  'remote agents': {
    lists: ['/api/remote-agents'],
    refused: {
      GET: ['/api/remote-agents/:id', '/api/conversations/:id/openclaw/runtime'],
      POST: ['/api/remote-agents', ...below('remote-agents', ['test-connection', ':id/handshake'])],
      PUT: ['/api/remote-agents/:id'],
      DELETE: ['/api/remote-agents/:id'],
    },
  },
  'skills outside its own folders': {
    lists: below('skills', ['detect-paths', 'detect-external', 'external-paths']),
    refused: {
      GET: ['/api/skills/paths'],
      POST: [
        ...below('skills', ['builtin-rule', 'builtin-skill', 'info', 'scan', 'external-paths']),
        ...below('skills/market', ['enable', 'disable']),
      ],
    },
  },
  'downloads of runtimes': { refused: { POST: below('system', ['ensure-node-runtime', 'ensure-managed-acp-tool']) } },
  'the conversion of documents': { refused: { POST: ['/api/document/convert'] } },
  'a test of Bedrock': { refused: { POST: ['/api/bedrock/test-connection'] } },
  'Google subscriptions': { refused: { GET: ['/api/google/subscription-status'] } },
};

/**
 * What `ipcBridge` can listen to and this backend never has a reason to say.
 * @public
 */
export const UNSENT_EVENTS: BackendEventName[] = [
  'extensions.state-changed',
  'hub.state-changed',
  'team.teammateMessage',
];

/**
 * Only methods named here are looked up in `refused`. Paths under another method would pass the
 * type check and yet get no route.
 */
const METHODS = ['GET', 'POST', 'PUT', 'DELETE'] as const;

export function unsupportedRoutes(): Route[] {
  return Object.entries(ABSENT).flatMap(([what, { lists = [], refused = {} }]) => {
    // One handler serves all refused paths of a feature. It throws when a request comes in, not
    // while the routes are built, and its message contains the key of the table, so the keys are
    // worded to follow "Not supported:".
    const refuse = () => {
      throw new ApiError('NOT_SUPPORTED', `Not supported: ${what}`);
    };
    // Either part may be missing from an entry, in which case it adds no routes.
    return [
      ...lists.map((path) => route('GET', path, {}, () => [])),
      ...METHODS.flatMap((method) => refused[method]?.map((path) => route(method, path, {}, refuse)) ?? []),
    ];
  });
}
