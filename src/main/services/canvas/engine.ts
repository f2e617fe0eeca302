/*
 * Turns an artifact version or a picture into a canvas that the local page can open, and publishes
 * what was drawn as a new version of the artifact. The engine and the server share one store, so
 * the result that the page sends over HTTP is the one publishing reads. Ids are hashes of the
 * reference or the path, which is how a second opening finds the same canvas. Publishing needs an
 * earlier opening of that same version.
 */
import { hash } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { join, parse } from 'node:path';
import { ipcBridge } from '../../../common/api/ipc-bridge.ts';
import type { CanvasArtifact, CanvasPicture, CanvasPlace } from '../../../common/api/media.ts';
import type { Artifact, ArtifactVersionRef } from '../../../common/records/artifact.ts';
import { createUnderFreeName } from '../../base/files/free-name.ts';
import { previewImage } from '../media-studio/save.ts';
import { startCanvasServer } from './server.ts';
import { createCanvasStore, MAX_NAME_LENGTH } from './store.ts';

const PARTITION = 'persist:orvel-canvas';

export async function startCanvasEngine(pageFolder: string, dataFolder: string) {
  if (!existsSync(join(pageFolder, 'index.html'))) throw new Error(`There is no canvas page in ${pageFolder}`);
  const store = createCanvasStore(dataFolder);
  const server = await startCanvasServer(pageFolder, store);

  function openCanvasEngine(): CanvasPlace {
    return { url: server.url, partition: PARTITION };
  }

  /** A version has one canvas, so what was drawn on it is there the next time. */
  async function openArtifactInCanvas(reference: ArtifactVersionRef): Promise<CanvasPlace> {
    const { artifact, version } = await findVersion(reference);
    const id = toCanvasId(reference);
    // The content is fetched only the first time. Later openings must not write the source and
    // summary again.
    if (!(await store.find(id))) {
      const content = await ipcBridge.conversation.artifactContent.invoke(reference);
      await store.create({ id, name: artifact.payload.title, sourceMime: version.mime_type }, await content.bytes());
    }
    // The id stands in the fragment, which a browser does not send with its request, so only the
    // page sees it.
    return { url: `${server.url}#${id}`, partition: PARTITION };
  }

  /** A picture has one canvas, too. */
  async function openPictureInCanvas({ path, name }: CanvasPicture): Promise<CanvasPlace> {
    // The path alone decides the id: new content under the same path still opens the old canvas.
    const id = hash('sha256', path).slice(0, 32);
    if (!(await store.find(id))) {
      const picture = await (await fetch(await previewImage(path))).blob();
      // The page's saves are refused above this name length, so a longer name is cut here. `isOwn`
      // keeps the canvas in `listOwn`, which otherwise leaves out whatever has a `sourceMime`.
      const fields = { id, name: name.slice(0, MAX_NAME_LENGTH), sourceMime: picture.type, isOwn: true };
      await store.create(fields, await picture.bytes());
    }
    return { url: `${server.url}#${id}`, partition: PARTITION };
  }

  async function publishCanvasArtifact(reference: CanvasArtifact): Promise<{ artifact: Artifact; unchanged: boolean }> {
    const { conversation_id, artifact_id, version_id, expected_revision } = reference;
    const { artifact, version } = await findVersion(reference);
    const id = toCanvasId(reference);
    if (!(await store.find(id))) throw new Error('CANVAS_NOT_OPEN');
    const bytes = await store.readBytes(id, 'result');
    // Compares with the opened version and with the last one. Publishing the same drawing twice
    // from version 1 thus finds it in version 2 and adds nothing.
    const knownChecksums = [version.checksum, artifact.payload.versions.at(-1)?.checksum];
    if (!bytes || knownChecksums.includes(hash('sha256', bytes))) return { artifact, unchanged: true };

    const { workspace } = (await ipcBridge.conversation.get.invoke({ id: conversation_id })).extra;
    if (!workspace) throw new Error('CANVAS_NO_WORKSPACE');
    const { name, ext } = parse(version.file_name);
    const extension = version.mime_type.startsWith('image/') ? '.png' : ext;
    // An earlier suffix is taken off first: "chart-canvas (2).png" becomes "chart-canvas.png", not
    // "chart-canvas (2)-canvas.png".
    const fileName = `${name.replace(/-canvas( \(\d+\))?$/, '')}-canvas${extension}`;
    // With `wx` the write fails on an existing file instead of replacing it.
    const path = await createUnderFreeName(workspace, fileName, (target) => writeFile(target, bytes, { flag: 'wx' }));
    const publication = { conversation_id, artifact_id, path, parent_version_id: version_id, expected_revision };
    try {
      return { artifact: await ipcBridge.conversation.publishArtifactVersion.invoke(publication), unchanged: false };
    } catch (error) {
      // Without a published version nothing refers to the file. `force` keeps a missing file from
      // hiding the first error.
      await rm(path, { force: true });
      throw error;
    }
  }

  async function stop(): Promise<void> {
    // The server goes first, because `whenWritten` waits only for what was queued before it.
    await server.stop();
    await store.whenWritten();
  }

  return { openCanvasEngine, openArtifactInCanvas, openPictureInCanvas, publishCanvasArtifact, stop };
}

async function findVersion({ conversation_id, artifact_id, version_id }: ArtifactVersionRef) {
  const artifacts = await ipcBridge.conversation.listArtifacts.invoke({ conversation_id });
  const artifact = artifacts.find(({ id }) => id === artifact_id);
  if (artifact?.kind !== 'deliverable') throw new Error('CANVAS_ARTIFACT_NOT_FOUND');
  const version = artifact.payload.versions.find((each) => each.version_id === version_id);
  if (version?.state !== 'ready') throw new Error('CANVAS_VERSION_NOT_READY');
  if (!/^(image|text)\//.test(version.mime_type)) throw new Error('CANVAS_UNSUPPORTED_TYPE');
  return { artifact, version };
}

function toCanvasId({ conversation_id, artifact_id, version_id }: ArtifactVersionRef): string {
  // JSON keeps the parts apart: "a", "bc" and "ab", "c" would be the same text if simply joined.
  return hash('sha256', JSON.stringify([conversation_id, artifact_id, version_id])).slice(0, 32);
}
