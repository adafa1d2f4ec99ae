/**
 * What counts as abusive, in English, Hindi and Kannada. Every entry is written as `normalise` leaves it, or it could
 * never match: lower case, no digits, no letter three times in a row, and a space in place of an apostrophe.
 */
export const abuseLists = {
  /** Whole words. */
  w: list(`
    arsehole, asshole, assholes, bastard, bastards, bitch, bitches, bimbo, cocksucker, cretin, cunt, cunts, dickhead,
    dipshit, douchebag, dumbass, dumbfuck, fatass, fucker, fuckers, fuckface, fucktard, fuckwit, imbecile, jackass,
    lowlife, moron, motherfucker, motherfuckers, pathetic, scumbag, shithead, skank, slut, sluts, subhuman, twat,
    wanker, whore, whores, worthless,
    faggot, faggots, gook, kike, nigger, niggers, paki, raghead, retard, retarded, spic, towelhead, tranny, wetback,
    behenchod, bhenchod, bhadwa, bhosdike, bhosdiwale, chutiya, chutiye, gandu, gaandu, harami, haramkhor, haramzada,
    haramzade, kamina, kamine, kutiya, madarchod,
    bevarsi, bolimaga, bolimagane, soolemaga, soolemagane,
    बहनचोद, भड़वा, भोसड़ीके, चूतिया, चुतिया, गांडू, हरामी, हरामखोर, हरामजादा, कमीना, कमीने, कुतिया, मादरचोद, रंडी,
    ಬೇವರ್ಸಿ, ಬೋಳಿಮಗ, ಬೋಳಿಮಗನೆ, ಸೂಳೆಮಗ, ಸೂಳೆಮಗನೆ
  `),

  /** Phrases between spaces: threats, incitement to self-harm, humiliation. */
  p: list(`
    kys, kill yourself, kill urself, hang yourself, slit your wrists, drink bleach, go die, hope you die,
    you should die, you deserve to die, you re better off dead, wish you were dead,
    i will kill you, i ll kill you, ill kill you, going to kill you, gonna kill you, i will hurt you, i ll hurt you,
    rape you, beat you up, break your legs, watch your back, you are dead meat, you re dead meat, throw acid on you,
    waste of space, waste of oxygen, nobody loves you, no one loves you, everyone hates you, you are garbage,
    piece of shit, fuck you, fuck yourself, ugly pig,
    mar ja, jaan se maar dunga, maar dalunga, teri maa ki, kutte ki aulad,
    sattogu, ninna saayistini, ninna kollutini, naayi magane,
    मर जा, जान से मार दूंगा, मार डालूंगा,
    ಸತ್ತೋಗು, ಸತ್ತು ಹೋಗು, ನಿನ್ನ ಸಾಯಿಸ್ತೀನಿ, ನಾಯಿ ಮಗನೆ
  `),

  /** Anywhere, once all spaces are gone. A short one would be found across harmless words, as in "upskill yourself". */
  h: list(`
    gokillyourself, justkillyourself, shouldkillyourself, slityourwrists, youdeservetodie, iwishyouweredead,
    imgoingtokillyou, imgonnakillyou, iwillrapeyou, wasteofspace, wasteofoxygen, nobodylovesyou, gofuckyourself,
    motherfucker, cocksucker, madarchod, behenchod, bhosdike
  `),
};

function list(entries: string): readonly string[] {
  return entries.split(",").map((entry) => entry.trim());
}
