import { z } from 'zod';
import { MAX_MEMORY_LENGTH, MAX_RECALLED_MEMORIES, MEMORY_CATEGORIES } from '../../../common/records/memory.ts';
import { type Route, route } from '../../base/http/route.ts';
import type { MemoryService } from './service.ts';

const draftBody = z.object({
  category: z.enum(MEMORY_CATEGORIES),
  content: z.string().trim().min(1).max(MAX_MEMORY_LENGTH),
});
const listQuery = z.object({ include_archived: z.stringbool().default(false) });
const searchQuery = z.object({
  q: z.string().default(''),
  limit: z.coerce.number().int().min(1).max(MAX_RECALLED_MEMORIES).default(MAX_RECALLED_MEMORIES),
});
const settingsBody = z.object({ enabled: z.boolean() });

export function memoryRoutes(memory: MemoryService): Route[] {
  return [
    route('GET', '/api/memory', { query: listQuery }, ({ query }) => memory.list(query.include_archived)),
    route('POST', '/api/memory', { body: draftBody }, ({ body }) => memory.create(body)),
    route('DELETE', '/api/memory', {}, () => memory.clear()),
    route('GET', '/api/memory/search', { query: searchQuery }, ({ query }) => memory.search(query.q, query.limit)),
    route('GET', '/api/memory/settings', {}, () => ({ enabled: memory.isEnabled() })),
    route('PUT', '/api/memory/settings', { body: settingsBody }, ({ body }) => memory.setEnabled(body.enabled)),
    route('PUT', '/api/memory/:id', { body: draftBody }, ({ params, body }) =>
      memory.update({ id: params.id, ...body }),
    ),
    route('DELETE', '/api/memory/:id', {}, ({ params }) => memory.archive(params.id)),
  ];
}
