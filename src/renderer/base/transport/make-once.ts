import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import { generateId } from '../values/id.ts';

interface Calls<Request, Made> {
  create(request: Request & { id: string }): Promise<Made>;
  find(id: string, request: Request): Promise<Made | null>;
}

/**
 * For what must not be made twice when an answer is lost on the way: the window names it, looks for it, and asks for it
 * under the same name when the person tries the same again.
 */
export function makeOnce<Request extends object, Made>({ create, find }: Calls<Request, Made>) {
  let unanswered: { id: string; request: string } | undefined;

  return async (request: Request): Promise<Made> => {
    const asked = JSON.stringify(request);
    const earlierId = unanswered?.request === asked ? unanswered.id : undefined;
    const id = earlierId ?? generateId(36);
    unanswered = { id, request: asked };
    try {
      const made = await create({ ...request, id });
      unanswered = undefined;
      return made;
    } catch (error) {
      const isRefused = isBackendHttpError(error) && error.status < 500;
      const made = isRefused && !earlierId ? null : await find(id, request).catch(() => null);
      if (made || isRefused) unanswered = undefined;
      if (made) return made;
      throw error;
    }
  };
}
