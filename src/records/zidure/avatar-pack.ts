/**
 * Turns a glyph and a tone into a short code, and reads such codes back. `code` joins whatever it
 * is given, while `parse` accepts only glyphs of this list with a tone below `tones`, so a glyph
 * that leaves the list makes its codes unreadable.
 */
const glyphs = `
  paw rabbit bird bee bug fish hook egg pig leaf flower lotus vintage tree forest grass mountain landscape volcano
  sun moon star sparkle bolt flame hot drop wave wind snow cloud storm rainbow globe rocket ship satellite twilight
  flare anchor sail boat plane train car truck bike moto tractor home city castle factory compass map key lock shield
  diamond trophy medal crown hourglass clock umbrella bulb puzzle dice toy party festival cake coffee tea pizza ramen
  icecream cookie bread burger wine fork football cricket basketball tennis volleyball baseball golf hockey helmet
  gamepad dumbbell yoga martial hike surf ski skate swim kayak dive glide note piano headphones mic radio film theatre
  palette brush camera video book school science dna maths function chip terminal code robot arm tools wrench mind
  heart smile mood face infinity triangle hexagon pentagon square circle dots scribble radar hub spoke eq bubbles flag
  megaphone chat mail send temple church mosque pagoda synagogue`
  .trim()
  .split(/\s+/);

const tones = 12;

/** The drawn faces of the public side. A code such as "paw:0" names one, in one of twelve tones. */
export const AvatarPack = { glyphs: glyphs as readonly string[], tones, code, parse };

function code(glyph: string, tone: number): string {
  return `${glyph}:${tone}`;
}

/** Nothing for a code that isn't in the pack. */
function parse(text: string | undefined): { glyph: string; tone: number } | undefined {
  // Without a match, `glyph` is "", which the trimmed list can't contain, and `tone` becomes NaN,
  // which is below nothing: both tests then fail.
  const [, glyph = "", digits] = /^([a-z]+):(\d{1,2})$/.exec(text ?? "") ?? [];
  const tone = Number(digits);
  // "paw:11" passes and "paw:12" doesn't; "paw:07" gives tone 7.
  return glyphs.includes(glyph) && tone < tones ? { glyph, tone } : undefined;
}
