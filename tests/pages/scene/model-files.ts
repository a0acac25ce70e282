// Small model files in every format that the engine reads, made by the library's exporters.
import { mkdirSync, writeFileSync } from 'node:fs'
import { dirname, join } from 'node:path'
import { Document, NodeIO } from '@gltf-transform/core'
import { ALL_EXTENSIONS, KHRDracoMeshCompression } from '@gltf-transform/extensions'
import { createEncoderModule } from 'draco3dgltf'
import { drawPicture } from '#tests/support/picture-desk'
import { BoxGeometry, Mesh, MeshStandardMaterial, Scene } from 'three'
import { OBJExporter } from 'three/addons/exporters/OBJExporter.js'
import { PLYExporter } from 'three/addons/exporters/PLYExporter.js'
import { STLExporter } from 'three/addons/exporters/STLExporter.js'
import { USDZExporter } from 'three/addons/exporters/USDZExporter.js'

/** A cube of side 1 in each format, in `folder`. */
export async function writeModelFiles(folder: string) {
  const cube = new Mesh(new BoxGeometry(), new MeshStandardMaterial({ color: 'red' }))
  // Exporters read `matrixWorld`, which rendering would normally bring up to date, and nothing is
  // rendered here.
  cube.updateMatrixWorld()
  // Names may contain folders, which are made on the way. Node writes views such as a `DataView`
  // but no bare `ArrayBuffer`, hence the wrapping.
  const write = (name: string, content: string | Uint8Array | DataView | ArrayBuffer) => {
    mkdirSync(dirname(join(folder, name)), { recursive: true })
    writeFileSync(join(folder, name), content instanceof ArrayBuffer ? new Uint8Array(content) : content)
  }
  // The two lines in front tie the faces that follow to the material `skin` in the file written
  // next.
  write('cube.obj', `mtllib cube.mtl\nusemtl skin\n${new OBJExporter().parse(cube)}`)
  // Green, where the mesh itself is red, so the colour shows whether this file was read.
  write('cube.mtl', 'newmtl skin\nKd 0 1 0\n')
  write('cube.stl', new STLExporter().parse(cube, { binary: true }))
  // Without `binary` in the options the result is text; `String` also satisfies the type, which
  // allows null.
  write('cube.ply', String(new PLYExporter().parse(cube, undefined!, {})))
  // `add` returns the scene, so the scene is what gets exported. The cube has a parent from here
  // on, but `toJSON` below still writes the cube alone.
  write('cube.usdz', await new USDZExporter().parseAsync(new Scene().add(cube)))
  write('cube.json', JSON.stringify(cube.toJSON()))
  // A square of side 1 facing +Z, its corners listed counter-clockwise.
  write('cube.fbx', fbxBoard([-0.5, -0.5, 0, 0.5, -0.5, 0, 0.5, 0.5, 0, -0.5, 0.5, 0]))
  // as most programs write them: up is Z, and they count in centimetres
  write('board.fbx', fbxBoard([-50, 0, -150, 50, 0, -150, 50, 0, 150, -50, 0, 150], FBX_SETTINGS))
  write('pillar.usd', USD_PILLAR)
  // The writer needs the extension registered and the encoder loaded before it can compress
  // anything with Draco.
  const io = new NodeIO()
    .registerExtensions(ALL_EXTENSIONS)
    .registerDependencies({ 'draco3d.encoder': await createEncoderModule() })
  write('cube.glb', await io.writeBinary(gltfCube()))
  // A second document, since the extension changes the one it is created on. Being required, it
  // leaves a reader no way round the compressed data.
  const compressed = gltfCube()
  compressed.createExtension(KHRDracoMeshCompression).setRequired(true)
  write('draco.glb', await io.writeBinary(compressed))
}

/** Its picture is in the file. With two clips: "rise" lifts it by 2 within a second, "turn" turns it. */
function gltfCube() {
  const document = new Document()
  // A GLB holds a single buffer, so every accessor is put into this one.
  const buffer = document.createBuffer()
  const { attributes, index } = new BoxGeometry()
  const accessor = (
    type: 'SCALAR' | 'VEC2' | 'VEC3' | 'VEC4',
    values: Float32Array<ArrayBuffer> | Uint16Array<ArrayBuffer>,
  ) => document.createAccessor().setType(type).setArray(values).setBuffer(buffer)
  const picture = document.createTexture().setImage(drawPicture('color=blue:s=8x8')).setMimeType('image/png')
  // glTF takes a material for metal unless told otherwise, and metal with nothing to mirror looks
  // dark.
  const material = document.createMaterial('skin').setBaseColorTexture(picture).setMetallicFactor(0)
  const primitive = document
    .createPrimitive()
    .setAttribute('POSITION', accessor('VEC3', Float32Array.from(attributes.position!.array)))
    .setAttribute('NORMAL', accessor('VEC3', Float32Array.from(attributes.normal!.array)))
    .setAttribute('TEXCOORD_0', accessor('VEC2', Float32Array.from(attributes.uv!.array)))
    .setIndices(accessor('SCALAR', Uint16Array.from(index!.array)))
    .setMaterial(material)
  const node = document.createNode('cube').setMesh(document.createMesh().addPrimitive(primitive))
  // a file can carry anything, also what looks like a record
  node.setExtras({ objJson: { halvixId: 'smuggled', objType: 'box' } })
  document.createScene().addChild(node)
  // Key times in seconds, shared by both clips, so a clip has to bring exactly two values: two
  // triples for a move, two quadruples for a rotation.
  const times = accessor('SCALAR', Float32Array.of(0, 1))
  const clip = (name: string, path: 'translation' | 'rotation', values: Float32Array<ArrayBuffer>) => {
    const output = accessor(path === 'rotation' ? 'VEC4' : 'VEC3', values)
    const sampler = document.createAnimationSampler().setInput(times).setOutput(output)
    const channel = document
      .createAnimationChannel()
      .setTargetNode(node)
      .setTargetPath(path)
      .setSampler(sampler)
    document.createAnimation(name).addSampler(sampler).addChannel(channel)
  }
  clip('rise', 'translation', Float32Array.of(0, 0, 0, 0, 2, 0))
  // Quaternions in the order x, y, z, w: from no turn at all (0, 0, 0, 1) to half a turn about Y
  // (0, 1, 0, 0).
  clip('turn', 'rotation', Float32Array.of(0, 0, 0, 1, 0, 1, 0, 0))
  return document
}

/**
 * Begins with a line break because it is put directly behind the closing brace of the header.
 */
const FBX_SETTINGS = `
GlobalSettings:  {
	Version: 1000
	Properties70:  {
		P: "UpAxis", "int", "Integer", "",2
		P: "UnitScaleFactor", "double", "Number", "",1
	}
}`

/** One by one by three metres. */
const USD_PILLAR = `#usda 1.0
(
    defaultPrim = "pillar"
    metersPerUnit = 0.01
    upAxis = "Z"
)
def Mesh "pillar"
{
    int[] faceVertexCounts = [4, 4, 4, 4, 4, 4]
    int[] faceVertexIndices = [0, 3, 2, 1, 4, 5, 6, 7, 0, 1, 5, 4, 1, 2, 6, 5, 2, 3, 7, 6, 3, 0, 4, 7]
    point3f[] points = [(-50, -50, -150), (50, -50, -150), (50, 50, -150), (-50, 50, -150), (-50, -50, 150), (50, -50, 150), (50, 50, 150), (-50, 50, 150)]
}
`

/**
 * Takes four corners as twelve numbers, which the template joins with commas. FBX marks the last
 * corner of a polygon by its complement, so index 3 is written as -4. The connections hang
 * geometry 1 on model 2, and model 2 on the root, 0; without them the square would belong to
 * nothing.
 */
const fbxBoard = (corners: number[], settings = '') => `; FBX 7.4.0 project file
FBXHeaderExtension:  {
	FBXHeaderVersion: 1003
	FBXVersion: 7400
}${settings}
Objects:  {
	Geometry: 1, "Geometry::square", "Mesh" {
		Vertices: *12 {
			a: ${corners}
		}
		PolygonVertexIndex: *4 {
			a: 0,1,2,-4
		}
	}
	Model: 2, "Model::square", "Mesh" {
		Version: 232
	}
}
Connections:  {
	C: "OO",2,0
	C: "OO",1,2
}
`
