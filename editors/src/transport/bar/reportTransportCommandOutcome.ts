import { pageLogger } from "@corvane/page/log";
import type { TransportCommandResult } from "../commands/transportCommand.ts";

/** For a command that nobody waits for: what goes wrong is only logged, under the caller's tag. */
export async function reportTransportCommandOutcome(
  pending: Promise<Pick<TransportCommandResult, "error">>,
  tag: string,
): Promise<void> {
  try {
    const { error } = await pending;
    if (error) pageLogger.warn(`[${tag}] Transport command failed`, error);
  } catch (reason) {
    pageLogger.warn(`[${tag}] Transport command rejected`, reason);
  }
}
