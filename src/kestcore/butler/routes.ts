import { ApiError } from '../errors.ts';
import { isSameSecret } from '../http/caller.ts';
import { RawAnswer, type Route, route } from '../http/route.ts';
import { BUTLER_TOOLS_PATH, type Butler } from './service.ts';

export function butlerRoutes(butler: Butler): Route[] {
  return [
    route('POST', BUTLER_TOOLS_PATH, { access: 'public' }, ({ request }) => {
      if (!isSameSecret(request.headers.authorization ?? '', butler.authorization)) {
        throw new ApiError('UNAUTHORIZED', 'Authentication is required');
      }
      return new RawAnswer(async (response) => {
        const { StreamableHTTPServerTransport } = await import('@modelcontextprotocol/sdk/server/streamableHttp.js');
        const transport = new StreamableHTTPServerTransport({ enableJsonResponse: true });
        const server = await butler.openServer();
        response.once('close', () => void server.close());
        await server.connect(transport);
        await transport.handleRequest(request, response);
      });
    }),
    // Clients ask for a stream of notifications. This status says that there is none; a 401 would start a sign-in.
    route(
      'GET',
      BUTLER_TOOLS_PATH,
      { access: 'public' },
      () => new RawAnswer((response) => void response.writeHead(405).end()),
    ),
  ];
}
