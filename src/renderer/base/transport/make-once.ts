import { isBackendHttpError } from '../../../common/backend-client/error.ts';
import { type NamedOrder, nameOrder } from './name-order.ts';

interface Calls<Request, Made> {
  create(request: Request & { id: string }): Promise<Made>;
  find(id: string, request: Request): Promise<Made | null>;
}

/**
 * For what must not be made twice when an answer is lost on the way: the window names it, looks for it, and asks for it
 * under the same name when the person tries the same again. Some things have their names already.
 */
export function makeOnce<Request extends object, Made>({ create, find }: Calls<Request, Made>) {
  let unanswered: NamedOrder | undefined;

  return async (request: Request, ownId?: string): Promise<Made> => {
    const order = nameOrder([request, ownId], unanswered);
    const isAgain = order === unanswered;
    const id = ownId ?? order.id;
    unanswered = order;
    try {
      const made = await create({ ...request, id });
      unanswered = undefined;
      return made;
    } catch (error) {
      const isRefused = isBackendHttpError(error) && error.status < 500;
      const made = isRefused && !isAgain ? null : await find(id, request).catch(() => null);
      if (made || isRefused) unanswered = undefined;
      if (made) return made;
      throw error;
    }
  };
}
