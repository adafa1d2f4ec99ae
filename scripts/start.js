import { build, install, program } from "./set-up.js";

await install();
build();
// Whoever works on the sources wants to see them, also where a newer build is installed.
await import(program(process.argv.includes("--dev") ? "host" : "launcher"));
