import { type AudioEngineCommand, SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH, utf8ByteLength } from "@corvane/agent";

/** A request's line may have 65,536 bytes; the rest is for what the main process writes around the commands. */
const MAX_COMMAND_BYTES = 60_000;

/** Consecutive parts that each fit into one batch. A command that is too long by itself is a part of its own. */
export function splitCommands(commands: readonly AudioEngineCommand[]): AudioEngineCommand[][] {
  const parts: AudioEngineCommand[][] = [];
  let bytes = 0;
  for (const command of commands) {
    const ownBytes = utf8ByteLength(JSON.stringify(command)) + 1;
    const part = parts.at(-1);
    if (part && part.length < SIDECAR_ENGINE_MAX_COMMANDS_PER_BATCH && bytes + ownBytes <= MAX_COMMAND_BYTES) {
      part.push(command);
      bytes += ownBytes;
    } else {
      parts.push([command]);
      bytes = ownBytes;
    }
  }
  return parts;
}
