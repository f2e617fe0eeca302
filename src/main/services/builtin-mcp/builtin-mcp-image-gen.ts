/** The built-in image server: an MCP server on standard input and output, which agents start in their workspace. */
import { randomUUID } from 'node:crypto';
import { resolve } from 'node:path';
import { McpServer } from '@modelcontextprotocol/sdk/server/mcp.js';
import { StdioServerTransport } from '@modelcontextprotocol/sdk/server/stdio.js';
import { z } from 'zod';
import { BUILTIN_IMAGE_GEN_NAME } from '../../../common/builtin-mcp.ts';
import { honourProxyVariables } from '../../../common/proxy.ts';
import { MAX_REFERENCES } from '../../../common/records/media.ts';
import { allowSlowAnswers } from '../../../common/slow-answers.ts';
import { readReference, storeResult } from '../media-studio/media-files.ts';
import { askForImages } from './image-model.ts';
import { IMAGE_VARIABLES } from './image-variables.ts';

/**
 * An unset variable reads as empty text, which the tool's handler treats as not configured.
 */
const read = (name: keyof typeof IMAGE_VARIABLES) => process.env[IMAGE_VARIABLES[name]] ?? '';
const model = { platform: read('platform'), baseUrl: read('baseUrl'), apiKey: read('apiKey'), model: read('model') };
// Both stand before the server is connected, so that they are in place for the first request to a
// model.
honourProxyVariables(process);
allowSlowAnswers();
const server = new McpServer({ name: BUILTIN_IMAGE_GEN_NAME, version: '1' });

server.registerTool(
  'generate_image',
  {
    description: 'Generate an image, or edit the given ones, and save the result in the working folder.',
    inputSchema: {
      prompt: z.string().min(1),
      files: z.array(z.string()).max(MAX_REFERENCES).default([]).describe('Paths of the images to start from.'),
    },
  },
  async ({ prompt, files }, { signal }) => {
    // Checked at the call and not at the start, so that the server still lists its tool and the
    // agent gets this message as the answer.
    if (!model.baseUrl || !model.model) throw new Error('No image model is configured.');
    // One reference that cannot be read fails the call before the model is asked.
    const images = await askForImages(model, prompt, await Promise.all(files.map(readReference)), signal);
    // The path is resolved against the folder the agent started the server in. The random part
    // keeps the pictures of one answer, and of earlier ones, apart.
    const results = await Promise.all(
      images.map((bytes) =>
        storeResult(resolve(`image-${randomUUID().slice(0, 8)}`), 'image', { chunks: [bytes], length: bytes.length }),
      ),
    );
    // The angle brackets keep the link whole when the path contains spaces.
    const markdown = results.map(({ path }) => `![image](<${path}>)`).join('\n');
    return { content: [{ type: 'text', text: `Put this Markdown into your reply:\n${markdown}` }] };
  },
);

// Comes last, because the agent may ask for the tools as soon as the connection stands.
await server.connect(new StdioServerTransport());
