import { join, resolve } from "node:path";
import { setTimeout as sleep } from "node:timers/promises";
import { parseArgs } from "node:util";
import { relayPort } from "#build";
import { dataHome } from "#platform/node/data-home.ts";
import { Relay } from "./relay.ts";

const usage = `npm run relay -- [options]

  --port PORT    listen on this port
  --host HOST    listen on this address. Velmura speaks to other computers only through TLS, so something that
                 does has to stand in front, on this machine, and to say in x-forwarded-for who asks
  --data DIR     keep everything in this folder
  --work BITS    let strangers prove so much work before they register or send`;

const { values } = parseArgs({
  options: {
    port: { type: "string", default: String(relayPort) },
    host: { type: "string", default: "127.0.0.1" },
    data: { type: "string", default: join(dataHome(), "velmura-relay") },
    work: { type: "string", default: "0" },
    // Beside an application: takes over as soon as the relay that has the port ends.
    "stand-by": { type: "boolean", default: false },
    help: { type: "boolean", default: false },
  },
});

if (values.help) console.log(usage);
else await run();

async function run(): Promise<void> {
  const relay = await start();
  if (values["stand-by"]) return;
  console.log(`The relay is at ${relay.url}`);
  for (const signal of ["SIGINT", "SIGTERM", "SIGHUP"] as const) {
    process.once(signal, async () => {
      await relay.stop();
      process.exit();
    });
  }
}

async function start(): Promise<Relay> {
  const folder = resolve(values.data);
  const options = { port: Number(values.port), host: values.host, folder };
  for (;;) {
    try {
      return await Relay.start({ ...options, limits: { workBits: Number(values.work) } });
    } catch (error) {
      const { code } = error as NodeJS.ErrnoException;
      if (code === "EADDRINUSE" && values["stand-by"]) await sleep(500);
      else if (code === "EADDRINUSE")
        giveUp(`Port ${values.port} is taken. Another relay may be running there.`);
      else if (code === "SQLITE_BUSY") giveUp(`Another relay uses ${folder}.`);
      else throw error;
    }
  }
}

function giveUp(why: string): never {
  console.error(why);
  process.exit(1);
}
