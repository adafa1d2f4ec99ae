/*
 * Installs, then builds, then runs the freshly built publish program in this process.
 */
import { build, install, program } from "./set-up.js";

await install();
build();
await import(program("publish"));
