import { createRoot } from "react-dom/client";
import { Program } from "#app/program.ts";
import { followBrowser } from "#app/window/browser-back.tsx";
import { ignoreStrayClicks } from "#app/window/second-click.tsx";
import { arrive } from "#platform/page/arrival.ts";
import { AppScope } from "../app-scope.tsx";
import "../base.css";
import { LangScope } from "../language/lang-scope.tsx";
import { Kit } from "./kit.tsx";

/** Only served while one develops, at /kit. It takes the place of a window that is open. */
const arrived = await arrive("anyway");
if (typeof arrived === "string") throw new Error(`no application for this page: ${arrived}`);
const program = await Program.open(arrived.platform, arrived.build);
await program.start();
await program.app.rows.open();
window.velmura = program;
// Nothing is started here, and until then nothing could be closed.
program.app.start.bootstrapped = true;
// The kit draws no other layers, so none ever covers its pages.
followBrowser(program, () => false);
ignoreStrayClicks(() => program.app.pages.opened);
createRoot(document.getElementById("root") as HTMLElement).render(
  <LangScope lang={program.lang}>
    <AppScope app={program.app}>
      <Kit />
    </AppScope>
  </LangScope>,
);
