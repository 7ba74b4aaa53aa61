import type { CSSOptions } from 'vite'

/**
 * With a selector for parts of class names in front of another one, each change of a class makes the browser match all
 * elements below again: a second for a list of some thousand items.
 */
const withClassNames = (selector: string) =>
  selector
    .replace(/\[class\*=(large|small)\]/g, '.el-input-number--$1')
    .replace(/\[class\*=(increase|decrease)\]/g, '.el-input-number__$1')

/** What is changed in the style sheets of packages, so that ours can stay as they are. */
export const packageStyles: CSSOptions['postcss'] = {
  plugins: [
    {
      postcssPlugin: 'package-styles',
      /** The control kit's styles arrive with the first view that needs them. In a layer they never win over ours. */
      Once(root, { AtRule }) {
        if (!root.source?.input.file?.includes('/element-plus/')) return
        root.walkRules(/\[class\*=(?:large|small)\] /, (rule) => {
          rule.selector = withClassNames(rule.selector)
        })
        const layer = new AtRule({ name: 'layer', params: 'kit', nodes: [] })
        layer.append(root.nodes.filter((node) => node.type !== 'atrule' || node.name !== 'charset'))
        root.removeAll()
        root.append(layer)
      },
      Declaration: {
        /**
         * Fonts come in older formats too, which no browser that runs the pages asks for. Only the emoji must have
         * theirs: in the newer format Chromium draws them blank.
         */
        src(declaration) {
          const format = declaration.value.includes('noto-color-emoji') ? /\.woff\b/ : /\.woff2\b/
          const modern = declaration.value.split(',').find((source) => format.test(source))
          if (modern && modern !== declaration.value) declaration.value = modern.trim()
        },
        /**
         * Latin text waits the few milliseconds that its font takes from disk: in another one first, it would jump.
         * The files of other scripts must not make it wait again, or all text would vanish when one is typed.
         */
        'font-display'(declaration) {
          const range = declaration.parent?.nodes.find((node) => node.type === 'decl' && node.prop === 'unicode-range')
          const display = !range || range.toString().includes('U+0000-00FF') ? 'block' : 'swap'
          if (declaration.value !== display) declaration.value = display
        },
      },
    },
  ],
}
