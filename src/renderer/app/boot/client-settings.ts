import { configService } from '../../../common/backend-client/config-service.ts';

/** Settles either way: without the client settings the window runs on defaults until a later load succeeds. */
export async function initializeConfig(): Promise<void> {
  try {
    await configService.initialize();
  } catch (error) {
    console.error('Failed to initialize config:', error);
  }
}
