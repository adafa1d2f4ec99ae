const reserved = "velmura";

/** Characters that pass for a letter of the reserved word, in lower case: "I" is an "i" here, and looks like an "l". */
const lookalikes: Record<string, string> = {
  v: "ѵνṽṿⅴᴠʋ∨",
  e: "еёєҽεέèéêëēĕėęěẽẹẻếềểễệɛə℮€3ᴇ",
  l: "iıìíîïĩīĭįǐịỉіїӏιίłĺļľḷⅼ1|!ʟ",
  m: "мμṁṃḿⅿɱᴍ",
  u: "υύцսµùúûüũūŭůűųưụủứừửữựʊᴜ",
  r: "гяŕŗřṙṛɾʀ",
  a: "аαάàáâãäåāăąǎạảấầẩẫậắằẳẵặɑᴀ4@",
};

const letterOf = new Map(
  Object.entries(lookalikes).flatMap(([letter, others]) => Array.from(others, (one) => [one, letter])),
);

/** From these on, text is shown in one direction, whatever its letters are: "arumlev" may read "velmura". */
const overrides = /[\u202d\u202e]/;

/** Whether a name has the product's own in it, also in disguise: "V e l m u r a", "VеIмurа". */
export function isReservedName(name = ""): boolean {
  const letters = fold(name);
  const backwards = overrides.test(name) ? [...letters].reverse().join("") : "";
  return letters.includes(reserved) || backwards.includes(reserved);
}

/** Reduces a name to the letters that it looks like at a glance. */
function fold(name: string): string {
  let letters = "";
  for (const character of name.normalize("NFKC")) {
    const lower = character.toLowerCase();
    const letter = letterOf.get(String.fromCodePoint(lower.codePointAt(0) as number)) ?? lower;
    if (/^[a-z]$/.test(letter)) letters += letter;
  }
  return letters.replaceAll("rn", "m");
}

export function reservedMessage(what: string): string {
  return `"Velmura" is reserved for the official account, so it cannot be part of a ${what}. Please choose another name.`;
}

/** What a prompt asks before it takes a name: `reservedNameCheck("group name")`. */
export function reservedNameCheck(what: string): (name: string) => Promise<string | undefined> {
  return async (name) => (isReservedName(name.trim()) ? reservedMessage(what) : undefined);
}
