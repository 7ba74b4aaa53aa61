/** A document of every kind of block, the same for the same size: for experiments and benchmarks. */

const WORDS =
  `the of and to in a is that for it as was with be by on not he his but at are this have from or had an they which
  one you were her all she there would their we him been has when who will more no if out so said what up its about
  into than them can only other new some could time these two may then do first any my now such like our over man me
  even most made after also did many before must through back years where much your way well down should because each
  just those people mister how too little state good very make world still own see men work long get here between both
  life being under never day same another know while last might us great old year off come since against go came right
  used take three river mountain letter window garden evening silence harbour lantern orchard`.split(/\s+/)

const CJK = ['编辑器保存每一个字符。', '長い文書でも軽く動く。', '긴 문서도 빠르게 열린다.', '春眠不觉晓，处处闻啼鸟。']
const EMOJI = ['🌲', '👩‍🚀', '🎈', '🦊', '☕️', '🇫🇷']

/** At least `size` characters, ending with a whole block. */
export function generateText(size: number): string {
  // The seed starts anew in every call and no draw depends on `size`, so a longer document begins
  // with the same blocks as a shorter one.
  let seed = 42
  const random = (below: number) => {
    // `Math.imul` keeps the low 32 bits and `>>> 0` makes the sum unsigned, so the quotient below
    // stays under 1. The first draw turns 42 into 1083814273, about 0.252 of the range, and
    // `random(9)` gives 2.
    seed = (Math.imul(seed, 1664525) + 1013904223) >>> 0
    return Math.floor((seed / 2 ** 32) * below)
  }
  const pick = (list: readonly string[]) => list[random(list.length)] ?? ''
  const words = (count: number) => Array.from({ length: count }, () => pick(WORDS)).join(' ')
  const inline = () => {
    const word = words(1 + random(3))
    // All eight variants are built before one is chosen, so the unused ones draw from the seed
    // too. Another variant, or another order, changes whatever is generated after it; `random(8)`
    // has to match their number.
    return [
      `**${word}**`,
      `*${word}*`,
      `\`${word}\``,
      `~~${word}~~`,
      `[${word}](https://example.com/${pick(WORDS)})`,
      `***${word}***`,
      pick(CJK),
      pick(EMOJI),
    ][random(8)]
  }
  const sentence = () => {
    const text = random(3) === 0 ? `${words(3 + random(6))} ${inline()} ${words(2 + random(8))}` : words(6 + random(14))
    return `${text.charAt(0).toUpperCase()}${text.slice(1)}.`
  }
  const sentences = (count: number) => Array.from({ length: count }, sentence).join(' ')

  // Three of the nine entries are plain paragraphs, which makes them about a third of the blocks.
  const blocks = [
    () => sentences(2 + random(5)),
    () => sentences(3 + random(5)),
    () => sentences(1 + random(4)),
    () => `${'#'.repeat(2 + random(3))} ${words(2 + random(5))}`,
    () => Array.from({ length: 2 + random(5) }, () => `- ${sentence()}`).join('\n'),
    () => Array.from({ length: 2 + random(4) }, (_, index) => `${index + 1}. ${sentence()}`).join('\n'),
    () => `> ${sentences(2)}`,
    () =>
      `\`\`\`js\n${Array.from({ length: 3 + random(8) }, () => `const ${pick(WORDS)} = ${random(1000)} // ${words(3)}`).join('\n')}\n\`\`\``,
    () =>
      [
        '| name | value | note |',
        '| --- | --- | --- |',
        ...Array.from({ length: 2 + random(5) }, () => `| ${words(2)} | ${random(1000)} | ${words(4)} |`),
      ].join('\n'),
  ]

  // The title stands even when `size` is 0 or NaN, for then the loop does not run.
  const parts = ['# A document of some length']
  let length = 0
  while (length < size) {
    const block = (blocks[random(blocks.length)] ?? sentence)()
    parts.push(block)
    // The 2 is for the line ends that join the blocks. The title is not counted, so the result has
    // `length` + 28 characters: 27 of the title and the last line end.
    length += block.length + 2
  }
  return `${parts.join('\n\n')}\n`
}
