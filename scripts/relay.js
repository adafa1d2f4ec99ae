import { build, install, program } from "./set-up.js";

install();
build(["node"]);
await import(program("relay"));
