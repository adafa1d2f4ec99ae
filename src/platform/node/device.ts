import type { Device } from "../platform.ts";

const names: Partial<Record<NodeJS.Platform, string>> = {
  darwin: "Mac",
  win32: "Windows PC",
  linux: "Linux PC",
};

export function thisComputer(): Device {
  return {
    name: names[process.platform] ?? "Computer",
    word: "computer",
    language: Intl.DateTimeFormat().resolvedOptions().locale,
  };
}
