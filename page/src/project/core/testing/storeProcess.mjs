// The project store as the main process serves it to the page, on a database of its own: started with the address of
// the store's module and the folder for its data.
const [storeModule, folder] = process.argv.slice(2);
const { getLocalProjectRepository, serveLocalProject, setUserDataDirectory } = await import(storeModule);

setUserDataDirectory(folder);
const serve = serveLocalProject(getLocalProjectRepository, () => {}, { deepChecks: true });

process.on("message", async ({ id, channel, args }) => {
  try {
    process.send({ id, reply: await serve(channel, args) });
  } catch (error) {
    process.send({ id, error: error.message });
  }
});
process.send({ id: 0 });
