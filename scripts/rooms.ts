/**
 * The rooms of the house, from the ground up, and which rooms each may import.
 * A room may be named here before it is built.
 */
const shared = ["packages/sound-catalog", "packages/diagnostics", "packages/agent-contracts", "packages/midi-shared"];
const packages = [...shared, "packages/project-ops", "packages/api-contracts", "packages/agent"];

export const ROOMS: Record<string, readonly string[]> = {
  "packages/sound-catalog": [],
  "packages/diagnostics": [],
  "packages/agent-contracts": ["packages/sound-catalog"],
  "packages/midi-shared": ["packages/sound-catalog", "packages/agent-contracts"],
  "packages/project-ops": shared,
  "packages/api-contracts": [...shared, "packages/project-ops"],
  "packages/agent": packages.slice(0, -1),
  bridge: packages,
  desktop: packages,
  "src/main": [...packages, "bridge", "desktop"],
  page: [...packages, "bridge"],
  playback: [...packages, "bridge", "page"],
  editors: [...packages, "bridge", "page", "playback"],
  chat: [...packages, "bridge", "page", "playback", "editors"],
  workspace: [...packages, "bridge", "page", "playback", "editors", "chat"],
  "native/ravo-audio-host": packages,
  "native/ravo-encode": packages,
  service: packages,
};

export function roomOf(path: string): string | undefined {
  return Object.keys(ROOMS).find((room) => path.startsWith(`${room}/`));
}
