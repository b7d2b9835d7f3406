/** The schemes that the studio's own files are served under. The window loads the first. */
export const RENDERER_PROTOCOLS = ["corvaneapp", "ravoapp"] as const;
export const RENDERER_PROTOCOL_HOST = "app";
export const RENDERER_ORIGINS = RENDERER_PROTOCOLS.map((scheme) => `${scheme}://${RENDERER_PROTOCOL_HOST}`);

/** Whether an address or an origin belongs to the studio's page. */
export function isDesktopRendererOrigin(value: unknown): boolean {
  const url = typeof value === "string" ? URL.parse(value) : null;
  return url !== null && RENDERER_ORIGINS.includes(`${url.protocol}//${url.host}`);
}
