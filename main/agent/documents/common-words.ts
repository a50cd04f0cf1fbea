/** Words of four letters and more that messages to an agent are made of. */
const COMMON_WORDS = new Set(
  `
  about above across actual after again against agent along already also always another answer
  anything application apply area away back backend base basic because been before begin behind
  being below best better between both branch break bring browser build button call case change
  changes check class clean clear client close code color colour command comment commit common
  compare component config configuration content convert copy correct could create current
  custom data database debug default delete dependency deploy design detail developer diff
  different directory document documentation does doing done down during each easy edit editor
  else empty endpoint error errors even every everything example execute existing explain export
  extend extra fail failing feature features fetch field file files filter find first folder
  follow format from frontend full function functions general generate give given good handle
  have header help here home html image implement import improve include index input inside
  install instead interface into issue issues item items just keep kind know large last later
  layout left less library like line lines link lint list little load local login long look made
  main make many maybe menu merge message method missing mode model module more most move much
  must name near need never next none normal nothing number object only open option options
  order other otherwise output over package page pages part path pattern plan please possible
  present print private problem process program project projects properly public pull push
  question quick quickly read really refactor release remove rename replace request response
  rest result results return review rewrite right root route rule running same save screen
  script search second section select send server service setting settings setup shared short
  should show side simple simplify since size small some something source specific start state
  status step steps still stop store string structure style such suggest summarize summary sure
  switch system table take task tell template test tests text than thank thanks that their them
  then there these they thing things think this those three through time title today together
  tool tools total tree true turn type types under understand undo unit unless until update
  upgrade upon used user users using value values variable verify version very view wait want
  warning well were what when where whether which while whole will window wish with within
  without word words work working works would wrap write wrong year your
`
    .trim()
    .split(/\s+/),
);

/** True for a name that nearly any message would mention: it has no word that stands out. */
export function isEverydayName(name: string): boolean {
  // Splits the lowercased name into runs of letters and digits, so hyphens, underscores, dots and
  // spaces all separate words, while camel case does not: "LoginPage" stays one word, "loginpage",
  // which the list lacks. A name with no letter or digit matches nothing; the empty list then
  // makes the check below true, so such a name counts as everyday.
  const words = name.toLocaleLowerCase().match(/[\p{L}\p{N}]+/gu) ?? [];
  // One word that stands out is enough to make the name distinctive. Words under four characters
  // are passed over without a lookup, which is why the list need not hold them; spreading the word
  // counts code points, not UTF-16 units. "test-app" is everyday, because "test" is listed and
  // "app" is short, but "billing-app" is not, because of "billing". Only exact forms match:
  // "button" is listed and "buttons" is not, so an inflected form needs its own entry. A number of
  // four digits or more stands out too.
  return words.every((word) => [...word].length < 4 || COMMON_WORDS.has(word));
}
