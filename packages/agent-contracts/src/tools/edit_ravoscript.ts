/*
 * Declares the tool that rewrites the notes of one MIDI clip as RavoScript text. The call depends
 * on an earlier inspection, which supplies both the text to match and the baseSnapshot to send
 * back unchanged.
 */
import { editRavoScriptInputSchema } from "../notes/ravoScriptEdits.ts";
import { defineTool } from "../toolKit.ts";
import { TOOL } from "../toolNames.ts";

/**
 * Replacements are matched against the inspected text and not one after another. If that text
 * holds A once and B once, a call may turn A into B and B into C: the second still finds a single
 * B, and the result is B, C. Matched in sequence, it would find two.
 */
export const editRavoscriptTool = defineTool({
  name: "edit_ravoscript",
  order: 130,
  strategy: "queued",
  writes: "project",
  card: {
    kind: "mutation",
    label: "Edit RavoScript",
    progress: "Editing RavoScript",
    summary: "musical",
    notePreview: true,
  },
  provider: { flattenOperationsItems: true },
  inputSchema: editRavoScriptInputSchema,
  description: `Apply patches written in RavoScript to one MIDI clip. Choose this tool when the music you want is most naturally written out as notation.
It fails outright on an audio clip: audio changes belong to ${TOOL.edit_arrangement}.
trackName, clipName and baseSnapshot are required. Copy baseSnapshot from the result of ${TOOL.inspect_clip} called with includeRavoscript; never invent or alter it.
- replace { op, oldText, newText }: oldText must match exactly one region of the text that the inspection returned. Every replacement of the call is located in that same inspected text, not in the text as earlier replacements of the call leave it.
- replace_all { op, text }: must be the only operation of the call. Use it for empty clips and complete rewrites, never after reading some bars only.
Never pass clip ids, track ids or UUIDs. If the MIDI clip does not exist yet, create it first with ${TOOL.edit_arrangement}.
Notation: one element per line, positions as bar:beat, durations as decimal numbers.`,
});
