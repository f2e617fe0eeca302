import type { MediaInterface, MediaKind, MediaPlatform } from './records/media.ts';

export const ARK_BASE_URL = 'https://ark.cn-beijing.volces.com/api/v3';

const toTemplate = (body: object) => JSON.stringify(body, null, 2);

const IMAGE_API: MediaInterface = {
  protocol: 'openai',
  createPath: '/images/generations',
  editPath: '/images/edits',
  queryPath: '',
  resultField: 'data.0.b64_json|data.0.url',
  statusField: '',
  requestTemplate: toTemplate({ model: '{{model}}', prompt: '{{prompt}}', size: '{{size}}' }),
  durationRange: [1, 1],
  supportsReferenceImage: true,
  supportsReferenceVideo: false,
  supportsReferenceAudio: false,
};

/** Ark has no endpoint for edits: it takes the references with the generation. */
const ARK_IMAGE_API: MediaInterface = {
  ...IMAGE_API,
  protocol: 'json',
  editPath: '',
  requestTemplate: toTemplate({
    model: '{{model}}',
    prompt: '{{prompt}}',
    size: '{{size}}',
    image: '{{images}}',
    // Without this, each picture says "AI generated" in its corner.
    watermark: false,
  }),
};

const VIDEO_TASK_API: MediaInterface = {
  ...IMAGE_API,
  protocol: 'json',
  createPath: '/contents/generations/tasks',
  editPath: '',
  queryPath: '/contents/generations/tasks/:task_id',
  resultField: 'content.video_url',
  statusField: 'status',
  requestTemplate: toTemplate({
    model: '{{model}}',
    content: [{ type: 'text', text: '{{prompt}}' }, '{{references}}'],
    ratio: '{{ratio}}',
    resolution: '{{resolution}}',
    duration: '{{duration}}',
    generate_audio: '{{generateAudio}}',
    camera_fixed: '{{cameraFixed}}',
  }),
  durationRange: [4, 12],
};

export function getMediaPreset(kind: MediaKind, platform: MediaPlatform): MediaInterface {
  if (kind === 'video') return VIDEO_TASK_API;
  return platform === 'ark' ? ARK_IMAGE_API : IMAGE_API;
}
