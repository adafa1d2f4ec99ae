import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { relayPort } from "../src/build.ts";
import { Relay } from "./relay.ts";

const { values } = parseArgs({
  options: {
    port: { type: "string", default: String(relayPort) },
    // Beside an application: takes over as soon as the relay that has the port ends.
    "stand-by": { type: "boolean", default: false },
  },
});

for (;;) {
  try {
    const relay = await Relay.start(Number(values.port));
    if (!values["stand-by"]) console.log(`The relay is at ${relay.url}`);
    break;
  } catch (error) {
    if ((error as NodeJS.ErrnoException).code !== "EADDRINUSE") throw error;
    if (!values["stand-by"]) {
      console.error(`Port ${values.port} is taken. Another relay may be running there.`);
      process.exit(1);
    }
    await sleep(500);
  }
}
