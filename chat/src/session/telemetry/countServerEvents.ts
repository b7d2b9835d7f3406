import { pageLogger } from "@corvane/page/log";

/** Takes the complete events out of what has been received so far, and gives back the begun one. */
export function splitSseEvents(buffer: string): { readonly events: readonly string[]; readonly rest: string } {
  const pieces = buffer.split("\n\n");
  return { events: pieces.slice(0, -1), rest: pieces.at(-1) ?? "" };
}

/** Comments keep the connection open, and "[DONE]" ends the stream: neither carries anything. */
export const countSseDataLines = (event: string): number =>
  event
    .split("\n")
    .filter((line) => line.startsWith("data:"))
    .map((line) => line.slice("data:".length).trim())
    .filter((data) => data !== "" && data !== "[DONE]").length;

interface StreamCounter {
  onBytes(count: number): void;
  onChunks(count: number): void;
}

/** Passes a reply's body on as it comes, and counts it. */
export function countServerEvents({ onBytes, onChunks }: StreamCounter): TransformStream<Uint8Array, Uint8Array> {
  const decoder = new TextDecoder();
  let begun = "";
  return new TransformStream({
    transform(chunk, controller) {
      // Counting must never keep the reply from the chat.
      try {
        onBytes(chunk.byteLength);
        const { events, rest } = splitSseEvents(begun + decoder.decode(chunk, { stream: true }));
        begun = rest;
        for (const event of events) onChunks(countSseDataLines(event));
      } catch (error) {
        pageLogger.debug("[AgentTransportTelemetry] A chunk was not counted:", error);
      }
      controller.enqueue(chunk);
    },
    flush() {
      if (begun.trim() !== "") onChunks(countSseDataLines(begun));
    },
  });
}
