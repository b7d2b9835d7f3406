import { isSidecarDiagnosticsEvent } from "./diagnostics/diagnosticsCheck.ts";
import type { SidecarMessage, SidecarTransportChannel } from "./sidecarTransport.ts";

type Listener = (value: unknown) => void;

/** What every transport has in common: who listens, by channel. */
export class TransportListeners {
  readonly #listeners = new Map<SidecarTransportChannel, Set<Listener>>();

  on(channel: SidecarTransportChannel, listener: Listener): void {
    const listeners = this.#listeners.get(channel) ?? new Set();
    this.#listeners.set(channel, listeners.add(listener));
  }

  off(channel: SidecarTransportChannel, listener: Listener): void {
    this.#listeners.get(channel)?.delete(listener);
  }

  protected emit(channel: SidecarTransportChannel, value: unknown): void {
    for (const listener of [...(this.#listeners.get(channel) ?? [])]) listener(value);
  }

  /** Diagnostics that the page can trust also go out on a channel of their own. */
  protected deliver(message: SidecarMessage): void {
    this.emit("message", message);
    if (this.#listeners.get("diagnostics")?.size && isSidecarDiagnosticsEvent(message)) {
      this.emit("diagnostics", message.payload);
    }
  }
}
