import type { WebSocket } from 'ws';
import { errorMessage, isRecord, parseJson } from '../../../common/values.ts';
import type { EmbeddedView, ViewDebugger } from '../../../runtime/index.ts';
import { describeTarget, findObjection, NOT_ATTACHED, SESSION_ID } from './protocol.ts';

const REFUSED = -32601;
const REJECTED_BY_VIEW = -32000;

/** The bridge's own "no", as against the view's. */
class Refusal extends Error {}

export type Client = ReturnType<typeof serveClient>;

/** Answers one DevTools client. Questions about the browser and its targets never reach the real ones. */
export function serveClient(socket: WebSocket, firstView: EmbeddedView | undefined, getVersion: () => object) {
  let view = firstView;
  let attaching: Promise<ViewDebugger> | undefined;
  let attached: ViewDebugger | undefined;
  const wishes = { discovers: false, autoAttaches: false };
  const told = { ofTarget: false, ofSession: false };
  let stopListening = listenToView();

  const write = (frame: object) => socket.send(JSON.stringify(frame));
  const getTargetId = () => describeTarget(view).targetId;
  const announce = (method: string, params: object) => write({ method, params });

  function listenToView() {
    return view?.on('report', ({ type }) => {
      const isNews = told.ofTarget && (type === 'navigated' || type === 'title');
      if (isNews) announce('Target.targetInfoChanged', { targetInfo: describeTarget(view) });
    });
  }

  /** Sent before the reply to the command that asks for it: with the reply, a client counts its pages. */
  function introduce(attaches = wishes.autoAttaches): void {
    const targetInfo = describeTarget(view);
    if (wishes.discovers && !told.ofTarget) announce('Target.targetCreated', { targetInfo });
    if (attaches && !told.ofSession) {
      announce('Target.attachedToTarget', { sessionId: SESSION_ID, targetInfo, waitingForDebugger: false });
    }
    told.ofTarget ||= wishes.discovers;
    told.ofSession ||= attaches;
  }

  function endSession(): void {
    if (told.ofSession) announce('Target.detachedFromTarget', { sessionId: SESSION_ID, targetId: getTargetId() });
    told.ofSession = false;
    // An attachment that failed has been reported to whoever asked for it.
    attaching?.then((ended) => ended.detach()).catch(() => {});
    attaching = undefined;
    attached = undefined;
  }

  /** To the client the page closes and another opens. After a silent change it would go on with dead handles. */
  function follow(next: EmbeddedView | undefined): void {
    stopListening?.();
    endSession();
    if (view || told.ofTarget) announce('Target.targetDestroyed', { targetId: getTargetId() });
    told.ofTarget = false;
    view = next;
    stopListening = listenToView();
    if (view) introduce();
  }

  function getDebugger(): Promise<ViewDebugger> {
    if (!view) throw new Refusal(NOT_ATTACHED);
    if (attaching) return attaching;
    const mine = view.attachDebugger().then((opened) => {
      if (attaching === mine) attached = opened;
      opened.on('event', (method, params = {}, sessionId = SESSION_ID) => {
        if (attached === opened) write({ method, params, sessionId });
      });
      return opened;
    });
    attaching = mine;
    return mine;
  }

  async function forward(method: string, params: Record<string, unknown>, frameSession?: string): Promise<unknown> {
    const objection = findObjection(method, params);
    if (objection) throw new Refusal(objection);
    return (await getDebugger()).send(method, params, frameSession);
  }

  async function run(method: string, params: Record<string, unknown>, sessionId: unknown): Promise<unknown> {
    const frameSession = typeof sessionId === 'string' && attached?.hasFrameSession(sessionId) ? sessionId : undefined;
    if (sessionId !== undefined && sessionId !== SESSION_ID && !frameSession) {
      throw new Refusal(`Unknown sessionId: ${sessionId}`);
    }
    switch (method) {
      case 'Browser.getVersion':
        return getVersion();
      // Some clients cannot connect without it. Downloads go on landing where the user's do.
      case 'Browser.setDownloadBehavior':
        return undefined;
      case 'Target.getBrowserContexts':
        return { browserContextIds: [] };
      case 'Target.getTargets':
        return { targetInfos: [describeTarget(view)] };
      case 'Target.getTargetInfo':
        return { targetInfo: describeTarget(view) };
      case 'Target.setDiscoverTargets':
        wishes.discovers = params.discover === true;
        return introduce();
      case 'Target.setAutoAttach':
        if (sessionId === undefined) {
          wishes.autoAttaches = params.autoAttach === true;
          return introduce();
        }
        // Without its frames of other sites, a client waits for them in vain at each navigation.
        return view && (await getDebugger()).send(method, { ...params, filter: [{ type: 'iframe' }] }, frameSession);
      case 'Target.attachToTarget':
        if (params.targetId !== getTargetId()) throw new Refusal(`No target with id ${params.targetId}`);
        introduce(true);
        return { sessionId: SESSION_ID };
      case 'Target.detachFromTarget':
        return params.sessionId === SESSION_ID ? endSession() : undefined;
      case 'Target.createTarget':
        // Clients open a blank page and then navigate; the user's page need not vanish in between.
        if (!view || (params.url && params.url !== 'about:blank')) await forward('Page.navigate', { url: params.url });
        return { targetId: getTargetId() };
      default:
        return forward(method, params, frameSession);
    }
  }

  async function handleSocketMessage(text: string): Promise<void> {
    const command = parseJson(text);
    if (!isRecord(command) || typeof command.method !== 'string') return;
    const { id = 0, method, params, sessionId } = command;
    try {
      write({ id, result: (await run(method, isRecord(params) ? params : {}, sessionId)) ?? {}, sessionId });
    } catch (error) {
      const code = error instanceof Refusal ? REFUSED : REJECTED_BY_VIEW;
      write({ id, error: { code, message: errorMessage(error) }, sessionId });
    }
  }

  socket.on('message', (data) => void handleSocketMessage(String(data)));
  socket.on('error', () => socket.terminate());
  socket.on('close', () => follow(undefined));
  return { follow };
}
