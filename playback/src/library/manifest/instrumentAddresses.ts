import { pageBuildSettings } from "@corvane/page/desktop";

// The instrument library is a folder of files at a web address that ends in "/". A copy of it may lie beside the page.

export function remoteInstrumentBaseUrl(): string {
  const { instrumentsRemoteBase, serviceBaseUrl } = pageBuildSettings;
  const service = normalizeInstrumentBaseUrl(serviceBaseUrl);
  return (
    normalizeInstrumentBaseUrl(instrumentsRemoteBase) ?? (service ? `${service}instruments/` : localInstrumentBaseUrl())
  );
}

export const localInstrumentBaseUrl = (): string => (pageServedFromFile() ? "./instruments/" : "/instruments/");

export const pageServedFromFile = (): boolean => globalThis.location?.protocol === "file:";

export function normalizeInstrumentBaseUrl(address: string | null | undefined): string | undefined {
  const base = address?.trim();
  return base ? base.replace(/\/?$/, "/") : undefined;
}

/** As the library's list writes the path: to ask for the file, take `sampleFileAddress` of it. */
export const remoteSampleUrl = (path: string): string => remoteInstrumentBaseUrl() + path;

/**
 * The one form of a sample's address in which it is fetched and kept. Names like "C#4.wav" come here as they are from one
 * side and escaped from the other, and as they are a browser would cut them at the "#".
 */
export function sampleFileAddress(url: string): string {
  const base = baseOf(url);
  if (base === undefined) return url;
  const names = url.slice(base.length).split("/");
  return base + names.map((name) => encodeURIComponent(unescaped(name))).join("/");
}

/** Where a sample lies in the library; nothing for an address without a path. */
export function relativeSamplePath(url: string | null | undefined): string | undefined {
  if (!url) return undefined;
  const base = baseOf(url);
  if (base !== undefined) return url.slice(base.length) || undefined;
  // Only its path counts, whatever the address is relative to.
  return URL.parse(url, "http://page.invalid")?.pathname.replace(/^\/instruments\//, "") || undefined;
}

const baseOf = (url: string): string | undefined =>
  [remoteInstrumentBaseUrl(), localInstrumentBaseUrl()].find((base) => url.startsWith(base));

function unescaped(name: string): string {
  try {
    return decodeURIComponent(name);
  } catch {
    return name;
  }
}
