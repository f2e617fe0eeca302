import type { OAuthDiscoveryState } from '@modelcontextprotocol/sdk/client/auth.js';
import type { OAuthClientInformationMixed, OAuthTokens } from '@modelcontextprotocol/sdk/shared/auth.js';
import type { Database } from '../../../base/database/database.ts';
import type { Secrets } from '../../../base/secrets/service.ts';

/** What a sign-in leaves: enough to use the server, and to renew or revoke its tokens. */
export interface Grant {
  discovery: OAuthDiscoveryState;
  client: OAuthClientInformationMixed;
  tokens: OAuthTokens;
  issuedAt: number;
}

export function createGrantStore({ sql }: Database, secrets: Secrets) {
  return {
    listAddresses: () =>
      sql<{ address: string }>('SELECT address FROM mcp_grants')
        .all()
        .map(({ address }) => address),
    find(address: string): Grant | undefined {
      const row = sql<{ sealed: string }>('SELECT sealed FROM mcp_grants WHERE address = ?').get(address);
      try {
        return row && JSON.parse(secrets.open(row.sealed));
      } catch {
        // Sealed with a key that is lost: the user signs in again.
        return undefined;
      }
    },
    save(address: string, grant: Grant): void {
      sql('INSERT OR REPLACE INTO mcp_grants VALUES (?, ?)').run(address, secrets.seal(JSON.stringify(grant)));
    },
    remove(address: string): void {
      sql('DELETE FROM mcp_grants WHERE address = ?').run(address);
    },
  };
}
