/*
 * Checks the tokens through the public mint and verify functions alone. The first test changes one
 * field of the live clip at a time and expects the refusal that belongs to it; the second fills
 * the store past its limit. Both share the module's one store.
 */
import { expect, it } from "vitest";
import { type LiveClip, mintBaseSnapshot, verifyBaseSnapshot } from "./baseSnapshots.ts";

const clip: LiveClip = {
  projectId: "project",
  clipId: "clip",
  clipVersion: 2,
  source: "N: C4 @1:1 → 1",
  timeSignature: "4/4",
  trackName: "Bass",
  clipName: "Verse",
};
const mint = () => mintBaseSnapshot(clip.projectId, clip.clipId, clip.clipVersion, clip.source, clip.timeSignature);

it("lets only a clip be edited that is as it was read", async () => {
  const token = await mint();
  expect(token).toMatch(/^mbs1\.[\w-]{43}$/);
  expect(await verifyBaseSnapshot(token, clip)).toMatchObject({ ok: true, claims: { clipVersion: 2 } });
  // Gives an empty string when the token is accepted, which none of the patterns below match.
  const refused = async (change: Partial<LiveClip>, shown: unknown = token) => {
    const verdict = await verifyBaseSnapshot(shown, { ...clip, ...change });
    return verdict.ok ? "" : `${verdict.code}: ${verdict.message}`;
  };
  expect(await refused({}, "mbs1.unknown")).toMatch(/^SNAPSHOT_INVALID/);
  expect(await refused({ projectId: "another" })).toMatch(/^SNAPSHOT_CROSS_PROJECT/);
  expect(await refused({ clipId: "another" })).toMatch(/^SNAPSHOT_MISMATCH.*"Bass" \/ "Verse"/);
  expect(await refused({ clipVersion: 3 })).toMatch(/^SNAPSHOT_STALE.*\(token 2, live 3\)/);
  expect(await refused({ source: "" })).toMatch(/^SNAPSHOT_STALE.*source hash/);
  expect(await refused({ timeSignature: "3/4" })).toMatch(/^SNAPSHOT_STALE.* from 4\/4 to 3\/4 /);
});

it("remembers the latest 512", async () => {
  // One more than fits. The token left by the first test is older still, so it goes first, and one
  // of these follows it.
  const tokens = await Promise.all(Array.from({ length: 513 }, mint));
  const isKnown = async (token: string | undefined) => (await verifyBaseSnapshot(token, clip)).ok;
  const known = await Promise.all(tokens.map(isKnown));
  expect(known.filter(Boolean)).toHaveLength(512);
});
