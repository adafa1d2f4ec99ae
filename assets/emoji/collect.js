import { writeFileSync } from "node:fs";
import { createRequire } from "node:module";
import { fileURLToPath } from "node:url";

// Writes emoji.json, which the picker shows. The data set is 48 MB, so it is installed only for this:
//
//     npm install --no-save emojibase-data@17 && node assets/emoji/collect.js

/** Fonts take some years to draw new emoji. Until then whoever gets one sees a box. */
const newest = 15.1;
const groups = {
  0: "smileys",
  1: "people",
  3: "animals",
  4: "food",
  5: "travel",
  6: "activities",
  7: "objects",
  8: "symbols",
  9: "flags",
};

/** @type {{ emoji: string, label: string, tags?: string[], group?: number, order: number, version: number, skins?: object[] }[]} */
const all = createRequire(import.meta.url)("emojibase-data/en/data.json");
/** The data set also marks those as emoji that are drawn as one without it. @param {string} emoji */
const plain = (emoji) => emoji.replace(/(\p{Emoji_Presentation})\uFE0F/gu, "$1");

const text = Object.entries(groups).map(([group, id]) => {
  const lines = all
    .filter((one) => one.group === Number(group) && one.version <= newest)
    .sort((a, b) => a.order - b.order)
    .map(({ emoji, label, tags = [], skins }) =>
      JSON.stringify([plain(emoji), label, tags.join(" "), ...(skins ? [1] : [])]),
    );
  return `"${id}": [\n${lines.join(",\n")}\n]`;
});
writeFileSync(fileURLToPath(new URL("emoji.json", import.meta.url)), `{\n${text.join(",\n")}\n}\n`);
