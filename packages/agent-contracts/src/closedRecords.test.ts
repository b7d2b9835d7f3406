import { globSync } from "node:fs";
import { join } from "node:path";
import { expect, test } from "vitest";
import { z } from "zod";

// The model has to be told of a field that there isn't: where it was dropped in silence, the call would do something else
// than it said. Attachments are written by other versions too, and lanes have always dropped what they don't know.
test("every record but these refuses a field that it doesn't list", async () => {
  const files = globSync("**/*.ts", { cwd: import.meta.dirname, exclude: ["**/*.test.ts", "**/index.ts"] });
  const modules = await Promise.all(files.map((file): Promise<object> => import(join(import.meta.dirname, file))));
  const schemas = modules
    .flatMap((module) => Object.entries<unknown>(module as Record<string, unknown>))
    .filter(([, value]) => value instanceof z.ZodType);
  const open = schemas.filter(([, schema]) =>
    hasOpenRecord(z.toJSONSchema(schema as z.ZodType, { unrepresentable: "any", io: "input" })),
  );
  expect(open.map(([name]) => name).sort()).toEqual([
    "audioAttachmentSummarySchema",
    "chatAttachmentDataSchema",
    "editAutomationInputSchema",
    "editAutomationOperationSchema",
    "midiAttachmentReadingSchema",
    "midiAttachmentSummarySchema",
    "midiPartSummarySchema",
    "midiTimeSignatureSchema",
    "readingTempoSchema",
    "readingTimeSignatureSchema",
    "readingTruncationSchema",
    "suggestFollowUpsInputSchema",
    "tempoChangeSchema",
    "timeSignatureChangeSchema",
    "timelinePositionSchema",
  ]);
});

function hasOpenRecord(schema: unknown): boolean {
  if (typeof schema !== "object" || schema === null) return false;
  const { type, properties, additionalProperties } = schema as z.core.JSONSchema.BaseSchema;
  return (
    (type === "object" && properties && additionalProperties !== false) || Object.values(schema).some(hasOpenRecord)
  );
}
