/** How the image server learns its model. */
export const IMAGE_VARIABLES = {
  providerId: 'KESTUI_IMAGE_PROVIDER_ID',
  platform: 'KESTUI_IMAGE_PLATFORM',
  baseUrl: 'KESTUI_IMAGE_BASE_URL',
  apiKey: 'KESTUI_IMAGE_API_KEY',
  model: 'KESTUI_IMAGE_MODEL',
} as const;
