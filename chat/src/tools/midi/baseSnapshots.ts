// The agent may rewrite a clip's notes only after it has read them. What it read is named by a token; an edit must show
// one that fits the clip as it is now.

export const BASE_SNAPSHOT_REINSPECT_HINT =
  "Re-inspect the clip with inspect_clip (trackName + clipName, includeRavoscript) and retry with the fresh baseSnapshot.";

const MAX_BASE_SNAPSHOTS = 512;
const TOKEN_PREFIX = "mbs1.";
/**
 * The prefix has 5 characters, so this asks for 3 more. It only turns away obvious nonsense before
 * the lookup; a minted token has 48.
 */
const MIN_TOKEN_CHARS = 8;

export interface BaseSnapshotClaims {
  readonly projectId: string;
  readonly clipId: string;
  readonly clipVersion: number;
  /** Of the clip's text. */
  readonly sourceHash: string;
  /** The song's, in which the text's bars are counted. An empty clip keeps its version when this changes. */
  readonly timeSignature: string;
  /** The agent has read only some of its bars. */
  readonly isPartlyRead: boolean;
}

interface MintedSnapshot extends BaseSnapshotClaims {
  /**
   * Stays in the store: lookupBaseSnapshot strips it, and eviction goes by the map's order
   * instead.
   */
  readonly mintedAt: number;
}

/** By token, the oldest first. */
const snapshots = new Map<string, MintedSnapshot>();

/**
 * Rejects when an id is empty or the version isn't a whole number from 0 up. An empty source is
 * fine, as a clip may have no notes.
 */
export async function mintBaseSnapshot(
  projectId: string,
  clipId: string,
  clipVersion: number,
  source: string,
  timeSignature: string,
  isPartlyRead = false,
): Promise<string> {
  if (!projectId || !clipId) throw new Error("Cannot mint baseSnapshot without project and clip identity");
  if (!Number.isInteger(clipVersion) || clipVersion < 0) {
    throw new Error("Cannot mint baseSnapshot with invalid clip version");
  }
  if (typeof source !== "string") throw new Error("Cannot mint baseSnapshot without string source");
  const token = newBaseSnapshotToken();
  const sourceHash = await hashClipSource(source);
  // Comes after the hashing, with no await before the token is stored. Otherwise mints that run
  // side by side could each find room and together exceed the limit.
  evictBaseSnapshots();
  const claims = { projectId, clipId, clipVersion, sourceHash, timeSignature, isPartlyRead };
  snapshots.set(token, { ...claims, mintedAt: Date.now() });
  return token;
}

export type BaseSnapshotVerdict =
  | { readonly ok: true; readonly claims: BaseSnapshotClaims }
  | {
      readonly ok: false;
      readonly code: "SNAPSHOT_INVALID" | "SNAPSHOT_CROSS_PROJECT" | "SNAPSHOT_MISMATCH" | "SNAPSHOT_STALE";
      readonly message: string;
    };

export interface LiveClip {
  readonly projectId: string;
  readonly clipId: string;
  readonly clipVersion: number;
  readonly source: string;
  readonly timeSignature: string;
  readonly trackName: string;
  readonly clipName: string;
}

/** The clip may change while its text is hashed, so read it again afterwards. */
export async function verifyBaseSnapshot(token: unknown, live: LiveClip): Promise<BaseSnapshotVerdict> {
  const refuse = (code: Extract<BaseSnapshotVerdict, { ok: false }>["code"], reason: string): BaseSnapshotVerdict => ({
    ok: false,
    code,
    message: `${reason} ${BASE_SNAPSHOT_REINSPECT_HINT}`,
  });
  // Taken before the hashing below, so the verdict stands even if the token is evicted meanwhile.
  const claims = lookupBaseSnapshot(token);
  const clip = `"${live.trackName}" / "${live.clipName}"`;
  if (!claims) return refuse("SNAPSHOT_INVALID", "baseSnapshot is invalid, expired, or unknown to this runtime.");
  if (claims.projectId !== live.projectId) {
    return refuse("SNAPSHOT_CROSS_PROJECT", "baseSnapshot belongs to a different project.");
  }
  if (claims.clipId !== live.clipId) {
    return refuse(
      "SNAPSHOT_MISMATCH",
      `baseSnapshot does not match clip ${clip} (selector may be renamed or retargeted).`,
    );
  }
  // The checks that need no hashing come first, and the first that fails names the reason.
  if (claims.clipVersion !== live.clipVersion) {
    const versions = `token ${claims.clipVersion}, live ${live.clipVersion}`;
    return refuse("SNAPSHOT_STALE", `baseSnapshot clip version is stale (${versions}).`);
  }
  // Catches a text that differs although the version is the same.
  if (claims.sourceHash !== (await hashClipSource(live.source))) {
    return refuse("SNAPSHOT_STALE", `baseSnapshot source hash no longer matches committed RavoScript for ${clip}.`);
  }
  // The same text would point elsewhere: the beat 12 beats into a song opens bar 4 in 4/4, but bar
  // 5 in 3/4.
  if (claims.timeSignature !== live.timeSignature) {
    const change = `from ${claims.timeSignature} to ${live.timeSignature}`;
    return refuse("SNAPSHOT_STALE", `The time signature has changed ${change} since, and bars are counted anew.`);
  }
  // `isPartlyRead` isn't judged here; the caller finds it in the claims.
  return { ok: true, claims };
}

/**
 * Random, so it tells nothing about the clip, and only the store can say what it stands for. 32
 * bytes make 44 base64 characters, the last a "=", which leaves 43 behind the prefix.
 */
export const newBaseSnapshotToken = (): string =>
  TOKEN_PREFIX +
  btoa(String.fromCharCode(...crypto.getRandomValues(new Uint8Array(32))))
    .replaceAll("+", "-")
    .replaceAll("/", "_")
    .replaceAll("=", "");

/**
 * Gives 64 hex digits. Each byte is padded to two, so 10 becomes "0a"; without that, different
 * digests could read alike.
 */
export async function hashClipSource(text: string): Promise<string> {
  if (!globalThis.crypto?.subtle?.digest) {
    throw new Error("Web Crypto subtle API is required for MIDI baseSnapshot hashing");
  }
  const digest = await crypto.subtle.digest("SHA-256", new TextEncoder().encode(text));
  return Array.from(new Uint8Array(digest), (byte) => byte.toString(16).padStart(2, "0")).join("");
}

/** Makes room for one more. */
export function evictBaseSnapshots(): void {
  // A Map yields its keys in the order they were added and allows deleting on the way. At 512
  // entries one is deleted, and the next round returns at 511.
  for (const oldest of snapshots.keys()) {
    if (snapshots.size < MAX_BASE_SNAPSHOTS) return;
    snapshots.delete(oldest);
  }
}

/**
 * Accepts any value, since the token comes from outside. Looking one up doesn't make it younger,
 * so a token in use is evicted in its turn like the others.
 */
export function lookupBaseSnapshot(token: unknown): BaseSnapshotClaims | undefined {
  if (typeof token !== "string" || token.length < MIN_TOKEN_CHARS || !token.startsWith(TOKEN_PREFIX)) return undefined;
  const found = snapshots.get(token);
  if (!found) return undefined;
  const { mintedAt, ...claims } = found;
  return claims;
}
