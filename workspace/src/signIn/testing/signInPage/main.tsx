// The sign-in screen alone, with the real client of the hosted service.
import "../../../boot/strictPage.ts";
import { useAuth } from "@corvane/page/session";
import { mountTestPage } from "@corvane/page/testing/mount";
import { AuthScreen } from "../../index.ts";

const opened: string[] = [];
Object.assign(globalThis, { opened });

function Studio() {
  const { isLoading, authUser } = useAuth();
  if (isLoading) return null;
  return authUser ? <main>Signed in as {authUser.email}</main> : <AuthScreen />;
}

mountTestPage({
  adapter: { openExternal: (address) => void opened.push(address) },
  startProjectClient: () => {},
  view: <Studio />,
});
