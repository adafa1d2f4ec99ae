import { execFileSync } from "node:child_process";

/** The running processes that forward calls for a relay in this process, or in another. */
export function callProcesses(relay = process.pid): number[] {
  const listed = execFileSync("ps", ["-eo", "pid=,ppid=,stat=,args="], { encoding: "utf8" });
  return [...listed.matchAll(/^ *(\d+) +(\d+) +[^Z\s]\S* .*\/calls\.js$/gm)]
    .filter(([, , parent]) => Number(parent) === relay)
    .map(([, pid]) => Number(pid));
}

export function isRunning(pid: number): boolean {
  const listed = execFileSync("ps", ["-eo", "pid=,stat="], { encoding: "utf8" });
  return new RegExp(`^ *${pid} +[^Z]`, "m").test(listed);
}
