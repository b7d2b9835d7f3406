import { fetchFromService } from "@corvane/page/api";
import { z } from "zod";

const ROUTE = "/api/desktop-login/handshake";
/** Without it a site that never answers would keep the next one from being tried. */
const START_TIMEOUT_MS = 15_000;
/** The next question follows a moment later. */
const STATUS_TIMEOUT_MS = 10_000;

const handshakeSchema = z.object({
  handshakeId: z.string().min(1),
  handshakeSecret: z.string().min(1),
  confirmUrl: z.string().min(1),
  expiresAt: z.string(),
});

/** A sign-in that the site has begun and that waits for its user. Whoever has the secret may finish it. */
export type Handshake = z.infer<typeof handshakeSchema> & { readonly site: string };

const optionalText = z.string().nullish();
const statusSchema = z.object({
  status: z.string(),
  shouldRetry: z.boolean().nullish(),
  deviceLabel: optionalText,
  userEmail: optionalText,
  expiresAt: optionalText,
  otpCode: optionalText,
});

export type HandshakeStatus = z.infer<typeof statusSchema>;

/** In the order in which they are tried. */
export function listLoginSites(addresses: readonly string[]): string[] {
  return [...new Set(addresses.map((address) => address.trim().replace(/\/+$/, "")))].filter(Boolean);
}

/** Begins a sign-in at the first site that answers. */
export async function createHandshake(sites: readonly string[], deviceLabel?: string): Promise<Handshake> {
  let failure: unknown;
  for (const site of sites) {
    try {
      return { ...(await postHandshake(site, deviceLabel)), site };
    } catch (error) {
      failure = error;
    }
  }
  throw failure;
}

async function postHandshake(site: string, deviceLabel: string | undefined) {
  const response = await fetchFromService(new URL(ROUTE, site), {
    method: "POST",
    headers: { "Content-Type": "application/json" },
    body: JSON.stringify({ deviceLabel }),
    signal: AbortSignal.timeout(START_TIMEOUT_MS),
  });
  const body = await response.json().catch(() => null);
  if (!response.ok) {
    const message = typeof body?.message === "string" && body.message;
    throw new Error(message || `Failed to start desktop login (${response.status})`);
  }
  const { data } = handshakeSchema.safeParse(body);
  if (!data) throw new Error("Failed to start desktop login handshake.");
  return data;
}

/** The claim proves that the confirmation came back to this computer. Null when the site takes too long to answer. */
export async function readHandshakeStatus(handshake: Handshake, claim: string | null): Promise<HandshakeStatus | null> {
  const late = AbortSignal.timeout(STATUS_TIMEOUT_MS);
  try {
    return await askForStatus(handshakeUrl(handshake, claim), late);
  } catch (error) {
    if (late.aborted) return null;
    throw error;
  }
}

async function askForStatus(url: URL, signal: AbortSignal): Promise<HandshakeStatus> {
  const response = await fetchFromService(url, { signal });
  if (!response.ok) throw new Error(`Handshake status request failed (${response.status})`);
  const { data } = statusSchema.safeParse(await response.json());
  if (!data) throw new Error("Failed to check login status.");
  return data;
}

export async function markHandshakeConsumed(handshake: Handshake): Promise<void> {
  try {
    const response = await fetchFromService(handshakeUrl(handshake), { method: "DELETE" });
    if (!response.ok) throw new Error(`The site answered ${response.status}.`);
  } catch (error) {
    console.warn("[desktop-handshake] Failed to mark handshake consumed:", error);
  }
}

function handshakeUrl({ site, handshakeId, handshakeSecret }: Handshake, claim: string | null = null): URL {
  const url = new URL(`${ROUTE}/${encodeURIComponent(handshakeId)}`, site);
  url.searchParams.set("secret", handshakeSecret);
  if (claim) url.searchParams.set("claim", claim);
  return url;
}
