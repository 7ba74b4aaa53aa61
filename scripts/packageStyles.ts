import type { CSSOptions } from 'vite'

/** What is changed in the style sheets of packages, so that ours can stay as they are. */
export const packageStyles: CSSOptions['postcss'] = {
  plugins: [
    {
      postcssPlugin: 'package-styles',
      /** The control kit's styles arrive with the first view that needs them. In a layer they never win over ours. */
      Once(root, { AtRule }) {
        if (!root.source?.input.file?.includes('/element-plus/')) return
        const layer = new AtRule({ name: 'layer', params: 'kit', nodes: [] })
        layer.append(root.nodes.filter((node) => node.type !== 'atrule' || node.name !== 'charset'))
        root.removeAll()
        root.append(layer)
      },
      Declaration: {
        /** Fonts come in older formats too, which no browser that runs the pages asks for. */
        src(declaration) {
          const modern = declaration.value.split(',').find((source) => source.includes('woff2'))
          if (modern && modern !== declaration.value) declaration.value = modern.trim()
        },
        /** Text waits for its font, a few milliseconds from disk: in another one first, it would jump. */
        'font-display'(declaration) {
          if (declaration.value !== 'block') declaration.value = 'block'
        },
      },
    },
  ],
}
