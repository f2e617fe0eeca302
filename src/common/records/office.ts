export const OFFICE_DOCUMENT_TYPES = ['ppt', 'word', 'excel'] as const;
export type OfficeDocumentType = (typeof OFFICE_DOCUMENT_TYPES)[number];

/** Where a browser reaches a preview's port. */
export const OFFICE_PREVIEW_PROXY_PATHS = {
  ppt: '/api/ppt-proxy',
  word: '/api/office-watch-proxy',
  excel: '/api/office-watch-proxy',
} as const;
