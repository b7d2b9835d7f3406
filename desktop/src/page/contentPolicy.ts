/** The frame around a page draws menus and dialogs, and takes in nothing from anywhere else. */
export const FRAME_POLICY = [
  "default-src 'self'",
  "script-src 'self'",
  "style-src 'self' 'unsafe-inline'",
  "img-src 'self' data:",
  "frame-src 'self' data:",
  "object-src 'none'",
  "base-uri 'none'",
  "form-action 'none'",
  "frame-ancestors 'none'",
].join("; ");

/** Lets in the scripts that the server itself has put into the document, or found in it. */
export const allowInlineScripts = (policy: string, nonce: string): string =>
  policy.replace(/(^|;\s*)script-src\b/, (found) => `${found} 'nonce-${nonce}'`);
