import { build, install, program } from "./set-up.js";

install();
build();
await import(program("publish"));
