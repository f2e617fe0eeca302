import assert from 'node:assert/strict';
import { test } from 'node:test';
import { findOwnTool } from './own-tools.ts';

test('only a call that is plainly one of our tools goes unasked', () => {
  const tools = { server: { id: '', name: 'team', transport: { type: 'http', url: '' } }, names: ['send'] } as const;
  const request = { message: 'Allow the team MCP server to run tool "send"?' };
  for (const [expected, title, kind, rawInput, toolName, claudeName] of [
    [true, 'mcp__team__send', 'other', {}],
    [true, 'mcp.team.send', 'execute', { server: 'team' }],
    [true, 'team: send', 'execute', { server: 'team', tool: 'send' }],
    [false, 'team: send', 'other', { tool: 'send' }],
    [true, 'Approve MCP tool call', undefined, { server_name: 'team', request }],
    [false, 'Approve MCP tool call', undefined, { server_name: 'other', request }],
    [false, 'mcp__other__delete', 'other', { server_name: 'team', request }],
    [false, 'mcp__team__send', 'execute', { command: 'mcp__team__send' }],
    [false, 'mcp__team__send; rm -rf ~', 'other', {}],
    [true, 'team_send', 'other', {}],
    [true, '{"to":"lead"}', 'other', {}, 'mcp__team__send'],
    [false, 'mcp__team__send', 'other', {}, 'agent'],
    [true, 'team: send', 'other', {}, undefined, 'mcp__team__send'],
    [false, 'team/send', 'edit', {}],
    [true, 'mcp__team__send', 'read', {}, 'mcp__team__send'],
    [false, 'mcp__team__send', 'read', { path: '/etc/passwd' }, 'mcp__team__send'],
  ] as const) {
    const _meta = { toolName, claudeCode: { toolName: claudeName } };
    const found = findOwnTool([tools], { toolCallId: '', title, kind, rawInput, _meta });
    assert.equal(found === 'unasked', expected, title);
  }
});

test('only an order of pictures is asked for, and not the look at what is paid for', () => {
  for (const [expected, title] of [
    ['generate_media', 'generate_media (Orvel Rure Media Studio)'],
    ['generate_media', 'mcp__Orvel_Rure_Media_Studio__generate_media'],
    ['unasked', 'get_media_task (Orvel Rure Media Studio)'],
    [undefined, 'get_media_task (Another Studio)'],
  ]) {
    assert.equal(findOwnTool([], { toolCallId: '', title, kind: 'other', rawInput: {} }), expected);
  }
});
