/** What GitHub's dialect adds to CommonMark. */
export const GFM_EXAMPLES = [
  // Tables
  '| foo | bar |\n| --- | --- |\n| baz | bim |\n',
  '| abc | defghi |\n:-: | -----------:\nbar | baz\n',
  '| f\\|oo  |\n| ------ |\n| b `\\|` az |\n| b **\\|** im |\n',
  '| abc | def |\n| --- | --- |\n| bar | baz |\n> bar\n',
  '| abc | def |\n| --- | --- |\n| bar | baz |\nbar\n\nbar\n',
  '| abc | def |\n| --- |\n| bar |\n',
  '| abc | def |\n| --- | --- |\n| bar |\n| bar | baz | boo |\n',
  '| abc | def |\n| --- | --- |\n',
  '| a |\n|:-|\n| \\\\|\n',
  'text above\n| a | b |\n|---|---|\n| 1 | 2 |\n',
  '- item\n\n  | a | b |\n  |---|--:|\n  | 漢字 | `x` |\n',
  '| | |\n|-|-|\n| | x |\n',
  // Task lists
  '- [ ] foo\n- [x] bar\n',
  '- [x] foo\n  - [ ] bar\n  - [x] baz\n- [ ] bim\n',
  '- [ ] a\n- b\n- [X] c\n',
  '* [ ] a\n\n  more\n\n* [x] b\n',
  '1. [ ] not a task here\n2. [x]  two spaces\n',
  '- [ ]\n- [x] \n',
  '- [ ]no space\n- [-] other\n- \\[ ] escaped\n',
  // Strikethrough
  '~~Hi~~ Hello, ~there~ world!\n',
  'This ~~has a\n\nnew paragraph~~.\n',
  'This will ~~~not~~~ strike.\n',
  // Bare links
  'www.commonmark.org\n',
  'Visit www.commonmark.org/help for more information.\n',
  'www.google.com/search?q=Markup+(business)))\n\nwww.google.com/search?q=commonmark&hl;\n',
  'http://commonmark.org\n\n(Visit https://encrypted.google.com/search?q=Markup+(business))\n',
  'a.b-c_d@a.b\n\na.b-c_d@a.b-\n',
  // Disallowed HTML
  '<strong> <title> <style> <em>\n\n<blockquote>\n  <xmp> is disallowed.  <XMP> is also disallowed.\n</blockquote>\n',
  // Footnotes
  'a[^1]\n\n[^1]: One.\n',
  'a[^1] b[^two]\n\n[^1]: One.\n[^two]: Two,\nlazily continued.\n',
  'a[^1]\n\n[^1]: First.\n\n    Second.\n\n        code\n\n    - list\n\nAfter.\n',
  'a[^1]\n\n[^1]:\n    Below the label.\n',
  '> quoted[^q]\n>\n> [^q]: In the quote.\n\nnot[^q]\n',
]
