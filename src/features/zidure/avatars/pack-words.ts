/*
 * Finds faces by typed words. The text in `related` is split once, when the module loads, into a
 * map from a face to its further words. searchPack then tests each glyph of AvatarPack, in the
 * order of the pack, against its name and those words. The pack decides what can be found: an
 * entry for a name that it lacks is never reached, and a glyph without an entry is still found by
 * its name.
 */
import { AvatarPack } from "#records/zidure/avatar-pack.ts";

/** Further words by which each face is found. */
const related = `
  paw: cat dog pet animal
  rabbit: bunny hare animal
  bird: fly wings animal
  bee: hive honey insect
  bug: beetle ladybird insect
  fish: sea swim animal
  hook: fish angling
  egg: breakfast
  pig: piggy savings
  leaf: plant green nature
  flower: blossom bloom plant
  lotus: flower spa calm
  vintage: flower petals retro
  tree: park plant nature
  forest: trees woods nature
  grass: lawn meadow green
  mountain: hill peak climb
  landscape: mountains view
  volcano: lava eruption
  sun: sunny day weather
  moon: night sleep crescent
  star: favourite night
  sparkle: stars magic shine
  bolt: lightning thunder electric
  flame: fire burn
  hot: trending flame
  drop: water rain
  wave: sea water ocean
  wind: air breeze weather
  snow: cold winter flake
  cloud: sky weather
  storm: thunder rain lightning
  rainbow: colours arc sky
  globe: earth world planet
  rocket: launch space
  ship: rocket spaceship
  satellite: orbit signal space
  twilight: sunset dusk dawn
  flare: light shine
  anchor: sea harbour ship
  sail: sailing boat wind
  boat: ferry water
  plane: flight travel fly
  train: railway travel
  car: drive vehicle
  truck: lorry delivery van
  bike: bicycle cycle pedal
  moto: motorbike scooter
  tractor: farm field
  home: house cottage
  city: town buildings skyline
  castle: fort tower knight
  factory: industry work
  compass: explore direction
  map: places route travel
  lock: closed private safe
  shield: guard protect safe
  diamond: gem jewel
  trophy: cup winner prize
  medal: award prize winner
  crown: king queen royal
  hourglass: time sand wait
  clock: time hour watch
  umbrella: rain weather
  bulb: light lamp idea
  puzzle: piece game
  dice: luck casino game
  toy: pinwheel play child
  party: celebrate confetti birthday
  festival: tent circus fair
  cake: birthday dessert sweet
  coffee: cup mug drink
  tea: cup mug drink
  pizza: slice food
  ramen: noodles soup bowl
  icecream: ice cream cone
  cookie: biscuit sweet
  bread: croissant bakery
  burger: hamburger lunch food
  wine: glass bar drink
  fork: knife restaurant food
  football: soccer ball sport
  cricket: bat ball sport
  basketball: hoop ball sport
  tennis: racket ball sport
  volleyball: net ball sport
  baseball: bat ball sport
  golf: club ball sport
  hockey: stick puck sport
  helmet: motorsport racing
  gamepad: controller play game
  dumbbell: gym fitness weights
  yoga: meditation calm
  martial: karate judo kick
  hike: hiking walk trail
  surf: surfing board waves
  ski: skiing snow winter
  skate: skateboard board
  swim: pool water
  kayak: canoe paddle
  dive: scuba underwater
  glide: paraglide fly
  note: music song tune
  piano: keys music
  headphones: listen music
  mic: microphone sing voice
  radio: broadcast music
  film: movie cinema
  theatre: masks comedy drama
  palette: paint colours art
  brush: paint art
  camera: photo
  video: film record
  book: read library
  school: graduate study
  science: flask lab chemistry
  dna: biology genes microscope
  maths: calculator sums numbers
  function: formula sum
  chip: processor computer
  terminal: console command
  code: program brackets
  robot: bot machine
  arm: robot machine
  tools: hammer build repair
  wrench: spanner fix repair
  mind: brain think head
  heart: love like
  smile: happy face
  mood: happy face
  face: person head
  infinity: endless forever loop
  triangle: shape
  hexagon: six shape
  pentagon: five shape
  square: box shape
  circle: round shape
  dots: grain points
  scribble: draw gesture line
  radar: scan signal
  hub: network centre
  spoke: network centre
  eq: equaliser sound bars
  bubbles: chart circles
  flag: mark country
  megaphone: announce loud speaker
  chat: talk message
  mail: letter envelope post
  send: paper plane arrow
  temple: hindu worship
  church: christian cross worship
  mosque: muslim islam worship
  pagoda: temple buddhist
  synagogue: jewish worship`;

/**
 * Each line is one entry, so an entry must not be broken over two lines. The outer trim removes
 * the line break with which the template begins; it would otherwise add an entry with an empty
 * name. If a name came twice, the later line would win.
 */
const words = new Map(
  related
    .trim()
    .split("\n")
    .map((line) => {
      // `paw: cat dog pet animal` gives the name `paw` and the text `cat dog pet animal`. The
      // colon needs the blank after it: without that, the whole line would become the name and
      // have no further words.
      const [glyph = "", others = ""] = line.trim().split(": ");
      return [glyph, others] as const;
    }),
);

/** The faces for which every word is part of their name or of what else they are found by. */
export function searchPack(query: string): readonly string[] {
  // Blanks at either end leave empty pieces, which the filter drops: ` CUP ` becomes just `cup`.
  // Only the query is put in lower case, so a capital letter in a name or in `related` would never
  // match.
  const wanted = query.toLowerCase().split(/\s+/).filter(Boolean);
  return AvatarPack.glyphs.filter((glyph) => {
    const text = `${glyph} ${words.get(glyph) ?? ""}`;
    // A word may also match inside a longer one. `fish sea` leaves the fish, whose text has both;
    // the hook has `fish` but no `sea`. Without any words `every` is true, so a blank query finds
    // the whole pack.
    return wanted.every((word) => text.includes(word));
  });
}
