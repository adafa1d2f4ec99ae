import type { Power } from "../platform.ts";

interface Battery {
  charging: boolean;
  /** From 0 to 1. */
  level: number;
}

/** The host knows whether the computer saves power, and not every browser has the Battery API. */
export function pagePower(host: Power): Power {
  return {
    async read() {
      const { getBattery } = navigator as Navigator & { getBattery?: () => Promise<Battery> };
      const [battery, facts] = await Promise.all([getBattery?.call(navigator), host.read()]);
      if (!battery) return facts;
      return { ...facts, level: Math.round(battery.level * 100), charging: battery.charging };
    },
  };
}
