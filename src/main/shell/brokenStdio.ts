/** The terminal that started the studio may go away while the studio goes on and writes to it. */
export function ignoreBrokenStdio(streams: readonly Pick<NodeJS.WriteStream, "on">[]): void {
  for (const stream of streams) {
    stream.on("error", (error: NodeJS.ErrnoException) => {
      if (error.code === "EPIPE") return;
      setImmediate(() => {
        throw error;
      });
    });
  }
}
