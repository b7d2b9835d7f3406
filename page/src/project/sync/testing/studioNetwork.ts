import { once } from "node:events";
import { type AddressInfo, connect, createServer, type Socket } from "node:net";
import { setTimeout } from "node:timers/promises";

/**
 * "slow": answers come late. "deaf": what is sent arrives, and its answer is lost with the connection. "silent": nothing
 * comes, not even an end.
 */
export type NetworkState = "up" | "slow" | "down" | "deaf" | "silent";

const DELAY_MS = 30;

export interface StudioNetwork {
  /** The hosted service's address, seen through this network. */
  readonly url: string;
  set(state: NetworkState): void;
  close(): void;
}

/** One studio's own way to the hosted service, which can be lost without the others noticing. */
export async function openStudioNetwork(serviceUrl: string): Promise<StudioNetwork> {
  const { hostname, port } = new URL(serviceUrl);
  const open = new Set<Socket>();
  let state: NetworkState = "up";

  const server = createServer((studio) => {
    if (state === "down") return void studio.destroy();
    const service = connect(Number(port), hostname);
    for (const [one, other] of [
      [studio, service],
      [service, studio],
    ]) {
      open.add(one);
      one.on("error", () => {});
      one.on("close", () => {
        open.delete(one);
        other.destroy();
      });
    }
    studio.on("data", (data) => service.write(data));
    let inOrder = Promise.resolve();
    service.on("data", (data) => {
      if (state === "deaf") studio.destroy();
      if (state === "silent") return;
      const delay = state === "slow" ? setTimeout(DELAY_MS) : undefined;
      inOrder = inOrder.then(() => delay).then(() => void studio.write(data));
    });
  });
  server.listen(0, "127.0.0.1");
  await once(server, "listening");

  function set(next: NetworkState): void {
    state = next;
    if (next === "down") for (const socket of open) socket.destroy();
  }
  return {
    url: `http://127.0.0.1:${(server.address() as AddressInfo).port}`,
    set,
    close() {
      set("down");
      server.close();
    },
  };
}
