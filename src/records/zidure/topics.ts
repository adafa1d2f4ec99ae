/** What a public profile or group is about. Its code is what is stored and sent. */
export interface EchoTopic {
  /**
   * In lower case and without spaces around it, or `normalize` could never match it.
   */
  readonly code: string;
  readonly label: string;
  /** A Material icon, and its colour. */
  readonly icon: string;
  readonly colour: string;
}

const mostTopics = 3;

/**
 * A code needn't resemble its label: "hobbies" is shown as "Politics, Legal & Economics". Labels
 * can change freely, but a renamed code makes the stored ones unknown, and `normalize` and
 * `labels` then drop them.
 */
const topics: readonly EchoTopic[] = [
  topic("tech", "Tech & Gadgets", "memory", "#0b6aef"),
  topic("money", "Money & Investing", "savings", "#2e9e5b"),
  topic("business", "Business, Education & Careers", "work_outline", "#5d6b85"),
  topic("science", "Physics, Chemistry & Biology", "science", "#7c4dff"),
  topic("health", "Healthcare, Yoga & Fitness", "favorite", "#e94e77"),
  topic("food", "Food & Drink", "restaurant", "#f08a24"),
  topic("travel", "Travel & Places", "flight_takeoff", "#00a6c4"),
  topic("sports", "Sports", "sports_soccer", "#1fa84f"),
  topic("gaming", "Gaming", "sports_esports", "#8e3bff"),
  topic("film", "Media & Entertainment", "movie", "#b8263b"),
  topic("books", "Motivation & Personality Development", "emoji_events", "#8a5a2b"),
  topic("arts", "Arts, Language & Literature", "palette", "#f04455"),
  topic("home", "Home, Garden & DIY", "yard", "#6b9e2f"),
  topic("nature", "Universe, Animals & Nature", "pets", "#2f8f6b"),
  topic("fashion", "Fashion & Beauty", "checkroom", "#c13fa0"),
  topic("cars", "Automobiles & Machines", "directions_car", "#445b74"),
  topic("society", "Society & Culture", "account_balance", "#6a5acd"),
  topic("faith", "Psychology, Philosophy & Spirituality", "self_improvement", "#9c7a2e"),
  topic("local", "Local & Community", "location_city", "#3a8fb7"),
  topic("hobbies", "Politics, Legal & Economics", "gavel", "#00897b"),
  topic("life", "Relationships & Life", "volunteer_activism", "#e05c8a"),
  topic("history", "History & Geography", "public", "#b0782a"),
  topic("maths", "Mathematics & Commerce", "calculate", "#3f51b5"),
  topic("religion", "Faith & Religion", "brightness_7", "#d9a400"),
];

/**
 * Has to stand below `topics`, which it reads while the module loads. If two topics shared a code,
 * the later one would win.
 */
const codes: ReadonlyMap<string, EchoTopic> = new Map(topics.map((one) => [one.code, one]));

export const EchoTopics = {
  all: topics,
  allCodes: topics.map(({ code }) => code),
  byCode,
  labels,
  normalize,
};

/**
 * Looks up the code as it is, without the trimming and lower case of `normalize`: " Tech" finds
 * nothing.
 */
function byCode(code: string): EchoTopic | undefined {
  return codes.get(code);
}

/** "Food & Drink · Sports". Unknown codes are left out. */
function labels(of: Iterable<string>): string {
  // Keeps the order given, and a code that is given twice is named twice.
  return Array.from(of, (code) => codes.get(code)?.label)
    .filter((label) => label !== undefined)
    .join(" · ");
}

/** The first three topics that there are, each once. */
function normalize(given: Iterable<string>): string[] {
  const known = Array.from(given, (code) => code.trim().toLowerCase()).filter((code) => codes.has(code));
  // Repeats go before the cut, or they would use up places: "tech", "tech", "books", "money",
  // "food" becomes "tech", "books", "money".
  return [...new Set(known)].slice(0, mostTopics);
}

/**
 * A function declaration, so that the table above can call it before this line is reached.
 */
function topic(code: string, label: string, icon: string, colour: string): EchoTopic {
  return { code, label, icon, colour };
}
