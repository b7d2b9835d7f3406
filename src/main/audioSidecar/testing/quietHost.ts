import { vi } from "vitest";

/** Nobody wants to hear a test, nor to read what a machine without a sound card has to say. */
export function quietHost(): void {
  vi.stubEnv("RAVO_AUDIO_HOST_OUTPUT_MUTED", "1");
  for (const level of ["info", "warn", "error"] as const) vi.spyOn(console, level).mockReturnValue();
}
