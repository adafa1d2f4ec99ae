import type { Power } from "../platform.ts";

interface Battery {
  charging: boolean;
  /** From 0 to 1. */
  level: number;
}

/** Not every browser has the Battery API. */
export const pagePower: Power = {
  async read() {
    const { getBattery } = navigator as Navigator & { getBattery?: () => Promise<Battery> };
    const battery = await getBattery?.call(navigator);
    return battery && { level: Math.round(battery.level * 100), charging: battery.charging };
  },
};
