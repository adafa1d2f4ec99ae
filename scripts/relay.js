/*
 * Installs, builds only the Node.js programs, then starts the relay.
 */
import { build, install, program } from "./set-up.js";

await install();
build(["node"]);
await import(program("relay"));
